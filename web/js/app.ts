import "./trust";
import "./webfonts";
import { ctx } from "./app/ctx";
import { install } from "./app/install";
import { askAhead, startApp } from "./app/start";

// Not while the modules are evaluated: each request made then has the browser look for its place in all of the program.
queueMicrotask(() => {
  const ahead = askAhead();
  install();
  /** For the host, and for the menu of a phone's header. */
  Object.assign(globalThis, { __vyn: { player: ctx.player, S: ctx.S, ctx } });
  void startApp(ahead);
});
