/* Letters and signs that the first picture doesn't wait for. Without them the device's own stand in. */
import("../css/webfonts.css").catch(() => {});

export {};
