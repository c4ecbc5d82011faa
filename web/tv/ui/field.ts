import { KEYS, TWICE } from "../press";
import { keypad } from "./keypad";

/** What a text entry asks for. Devices get it as JSON. */
export interface PromptRequest {
  label: string;
  value: string;
  /** Passwords and PINs are masked. */
  type: "text" | "url" | "password" | "pin" | "search";
  hint: string;
  /** The text is wanted while it is typed. */
  live: boolean;
}

const KEYBOARDS: Record<PromptRequest["type"], Partial<HTMLInputElement>> = {
  text: { type: "text" },
  search: { type: "text", inputMode: "search" },
  url: { type: "text", inputMode: "url" },
  password: { type: "password", autocomplete: "new-password" },
  pin: { type: "password", inputMode: "numeric", autocomplete: "one-time-code", maxLength: 8 },
};

/** Closes the field that is open. */
let open: (() => void) | undefined;

/** True while the field stands over the page: no key belongs to the page then. */
export const typing = (): boolean => !!open;

/**
 * A text field over the page, for hosts without one of their own. It answers the text, which may be empty, or
 * null when it was cancelled. It stands alone, so that a host's page script can show it too.
 */
export function askText(
  request: Partial<PromptRequest>,
  live?: (text: string) => void,
): Promise<string | null> {
  const node = <E extends HTMLElement>(el: E, set: Partial<E> = {}, ...inside: Node[]): E => {
    el.append(...inside);
    return Object.assign(el, set);
  };
  const make = document.createElement.bind(document);

  const input = node(make("input"), {
    autocomplete: "off",
    spellcheck: false,
    autocapitalize: "off",
    value: request.value ?? "",
    ...KEYBOARDS[request.type ?? "text"],
  });
  const pad = request.type === "pin" ? keypad(input) : undefined;
  const cancel = node(make("button"), { type: "button", textContent: "Annuler" });
  const ok = node(make("button"), { type: "submit", className: "pri", textContent: "Valider" });
  const form = node(
    make("form"),
    { method: "dialog" },
    node(make("label"), {}, node(make("b"), { textContent: request.label ?? "" }), input),
    node(make("p"), { textContent: request.hint ?? "" }),
    pad?.el ?? node(make("footer"), {}, cancel, ok),
  );
  const dialog = node(make("dialog"), { className: pad ? "ask code" : "ask" }, form);

  /** Until then OK only means that the keys for a code be shown. */
  let echo = performance.now() + TWICE;

  return new Promise((answer) => {
    const end = (text: string | null) => {
      if (!dialog.isConnected) return;
      open = undefined;
      removeEventListener("keydown", onKey, true);
      dialog.remove();
      answer(text);
    };

    /** The Back of a remote is a keyboard's key to erase with. */
    function leaves({ key, repeat }: KeyboardEvent): boolean {
      if (key !== "Escape" && key !== "Backspace") return false;
      if (pad) return KEYS.code.back(input.value, repeat);
      if (key === "Escape" || document.activeElement !== input) return true;
      // A text that was there may be erased on purpose.
      return !request.value && !input.value && !repeat;
    }

    // Keys go to the field first, wherever the focus went, and no further. The browser still types them.
    function onKey(e: KeyboardEvent): void {
      e.stopImmediatePropagation();
      if (e.isComposing) return;
      if (!(pad?.el ?? dialog).contains(document.activeElement)) (pad ?? input).focus();
      if (leaves(e)) {
        e.preventDefault();
        end(null);
      } else if (pad) {
        if (e.key !== "Enter") echo = 0;
        // A key that is still held from before must not answer.
        if ((e.key === "Enter" && (e.repeat || performance.now() < echo)) || pad.press(e.key))
          e.preventDefault();
      } else if (e.key === "Enter" && document.activeElement !== cancel) {
        e.preventDefault();
        // A key that is still held from before must not answer.
        if (!e.repeat) end(input.value);
      } else if (/^Arrow(Up|Down)$/.test(e.key)) {
        e.preventDefault();
        (document.activeElement === input ? ok : input).focus();
      } else if (/^Arrow/.test(e.key) && document.activeElement !== input) {
        e.preventDefault();
        (document.activeElement === ok ? cancel : ok).focus();
      }
    }

    addEventListener("keydown", onKey, true);
    form.onsubmit = (e) => {
      e.preventDefault();
      if (!pad || KEYS.code.ok(input.value)) end(input.value);
    };
    cancel.onclick = () => end(null);
    dialog.oncancel = () => end(null);
    if (live) input.oninput = () => live(input.value);

    // Of two, one would be without keys.
    open?.();
    open = () => end(null);
    document.body.append(dialog);
    dialog.showModal();
    (pad ?? input).focus();
    if (!pad) input.select();
  });
}
