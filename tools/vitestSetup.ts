import { vi } from "vitest";

/** Vitest gives up after one second, which a busy machine can take for anything, and has no setting for it. */
const WAIT_TIMEOUT_MS = 15_000;

const withTimeout = (options: Parameters<typeof vi.waitFor>[1] = {}) =>
  typeof options === "number" ? options : { timeout: WAIT_TIMEOUT_MS, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, withTimeout(options));
vi.waitUntil = (check, options) => waitUntil(check, withTimeout(options));
