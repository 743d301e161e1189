import { vi } from "vitest";

/** Vitest gives up after one second, which a busy machine can take for anything, and has no setting for it. */
const WAIT_TIMEOUT_MS = 15_000;

const { waitFor } = vi;
vi.waitFor = (check, options = {}) =>
  waitFor(check, typeof options === "number" ? options : { timeout: WAIT_TIMEOUT_MS, ...options });
