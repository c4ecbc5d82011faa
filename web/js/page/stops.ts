import { $$ } from "../util";

/*
 * Tab stops once at a list and once at a row of cards: at the one that was chosen last. Arrows lead to the others.
 */

const ROW = ".hscroll";
const GROUPS = `${ROW}, .lines, #chs`;
const MEMBERS = ":scope > :is(button, .c[data-id])";

const chosen = new WeakMap<Element, HTMLElement>();
const stops = new Map<Element, () => HTMLElement | null | undefined>();

/** For a list whose items come and go: `stop` names the one for Tab. */
export function setStop(list: Element, stop: () => HTMLElement | null | undefined): void {
  stops.set(list, stop);
}

function stopOf(group: Element, all: HTMLElement[]): HTMLElement | null | undefined {
  const last = chosen.get(group);
  const again = last?.isConnected ? last : all.find((el) => last?.dataset["id"] === el.dataset["id"] && last);
  return stops.get(group)?.() ?? again ?? all.find((el) => el.ariaPressed === "true") ?? all[0];
}

/** Only now does it matter where Tab stops: what is drawn needn't know. */
function onTab(): void {
  for (const group of $$(GROUPS)) {
    const all = $$(MEMBERS, group);
    const stop = stopOf(group, all);
    for (const el of all) {
      const tabIndex = el === stop ? 0 : -1;
      if (el.tabIndex !== tabIndex) el.tabIndex = tabIndex;
    }
  }
}

const groupOf = (target: EventTarget | null): Element | null | undefined => {
  const group = (target as Element | null)?.parentElement;
  return group?.matches(GROUPS) ? group : undefined;
};

function onKey(e: KeyboardEvent): void {
  const group = groupOf(e.target);
  if (!group || group.id === "chs" || e.defaultPrevented || e.ctrlKey || e.altKey || e.metaKey) return;
  const [back, on] = group.matches(ROW) ? ["ArrowLeft", "ArrowRight"] : ["ArrowUp", "ArrowDown"];
  if (e.key !== back && e.key !== on) return;
  // The player beside the page listens to them too.
  e.stopPropagation();
  const all = $$(MEMBERS, group);
  const to = all[all.indexOf(e.target as HTMLElement) + (e.key === on ? 1 : -1)];
  if (!to) return;
  e.preventDefault();
  to.focus();
}

export function ownStops(): void {
  addEventListener("keydown", (e) => e.key === "Tab" && onTab(), true);
  document.addEventListener("keydown", onKey);
  document.addEventListener("focusin", ({ target }) => {
    const group = groupOf(target);
    if (group) chosen.set(group, target as HTMLElement);
  });
}
