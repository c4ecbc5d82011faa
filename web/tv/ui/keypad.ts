const KEYS = [..."123456789", "⌫", "0", "OK"];
const STEPS: Partial<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -3, ArrowDown: 3 };

export interface Keypad {
  el: HTMLElement;
  focus(): void;
  /** A key of the keyboard or the remote. False when it means nothing here. */
  press(key: string): boolean;
}

/**
 * Keys to enter a code with the arrows alone: many remotes have no digits. Those that do can be used as well. Its OK
 * submits the form around it.
 */
export function keypad(code: HTMLInputElement): Keypad {
  const type = (digit: string) => code.value.length < code.maxLength && (code.value += digit);
  const erase = () => (code.value = code.value.slice(0, -1));
  const buttons = KEYS.map((key) => {
    const button = document.createElement("button");
    button.textContent = key;
    button.type = key === "OK" ? "submit" : "button";
    if (key === "⌫") {
      button.ariaLabel = "Effacer";
      button.onclick = erase;
    } else if (key !== "OK") button.onclick = () => type(key);
    return button;
  });
  const el = document.createElement("div");
  el.className = "pad";
  el.append(...buttons);

  function move(by: number): void {
    const from = buttons.indexOf(document.activeElement as HTMLButtonElement);
    // Left and right end with the line.
    if (Math.abs(by) > 1 || Math.floor((from + by) / 3) === Math.floor(from / 3)) buttons[from + by]?.focus();
  }
  return {
    el,
    focus: () => buttons[0]!.focus(),
    press(key) {
      const by = STEPS[key];
      if (by) move(by);
      else if (key === "Backspace" || key === "Escape") erase();
      else if (key === "Enter") (document.activeElement as HTMLElement).click();
      else if (/^\d$/.test(key)) {
        type(key);
        // What follows the last digit is OK.
        buttons.at(-1)!.focus();
      } else return false;
      return true;
    },
  };
}
