/* The areas of the host, each in a file of its own. One line adds one. */
export { room as backups } from "./ops/backups";
export { room as config } from "./ops/config";
export { room as crash } from "./ops/crash";
export { room as ext } from "./ops/ext";
export { room as images } from "./ops/images";
export { room as journal } from "./ops/journal";
export { room as nettest } from "./ops/nettest";
export { room as oauth } from "./ops/oauth";
export { room as power } from "./ops/power";
export { room as relay } from "./ops/relay";
export { room as secrets } from "./ops/secrets";
export { room as shots } from "./ops/shots";
export { room as sync } from "./ops/sync";
export { room as system } from "./ops/system";
export { room as tx } from "./ops/tx";
export { room as web } from "./ops/web";
export { room as youtube } from "./ops/youtube";
