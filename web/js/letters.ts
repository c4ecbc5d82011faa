/* Letters and signs that the first picture doesn't wait for. Without them the device's own stand in. */
import("../css/letters.css").catch(() => {});

export {};
