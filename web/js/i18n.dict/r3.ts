import type { Entry } from "../lib/translate";

/* Settings of content, profiles, recordings, network, application, data, account and help. */

export default [] satisfies readonly Entry[];
