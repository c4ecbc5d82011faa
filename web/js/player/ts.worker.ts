import TransmuxingWorker from "mpegts.js/src/core/transmuxing-worker.js";

/* Takes MPEG-TS streams apart. A file of its own: the library would write this script anew at each start. */

new TransmuxingWorker(globalThis);
