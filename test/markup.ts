import markup from "../web/desktop.html?raw";
import "../web/css/desktop.css";

/*
 * The PC face's own page, without its scripts. Import this before modules of its shell: they look for the page's
 * elements when they are loaded.
 */
const page = new DOMParser().parseFromString(markup, "text/html");
for (const el of page.querySelectorAll("script, #boot")) el.remove();
// The start screen hides these.
for (const el of page.querySelectorAll("#top, #app")) el.removeAttribute("hidden");
document.documentElement.lang = page.documentElement.lang;
document.body.replaceChildren(...page.body.childNodes);
