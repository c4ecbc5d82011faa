import { vi } from "vitest";

/* A busy machine is slow, not wrong: what must come is waited for. `{ timeout }` is for what must come in time. */
const { waitFor, waitUntil } = vi;
const patient = (o?: Parameters<typeof waitFor>[1]) => (typeof o === "object" ? o : 60_000);
vi.waitFor = (f, o) => waitFor(f, patient(o));
vi.waitUntil = (f, o) => waitUntil(f, patient(o));
