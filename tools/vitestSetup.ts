import { vi } from "vitest";

// Several test files share one process, which spares them its start and the loading of packages. Each begins with
// fresh modules of the project, with nothing mocked or stubbed.
declare const __vitest_mocker__: { reset(): void };
__vitest_mocker__.reset();
vi.resetModules();
vi.unstubAllGlobals();
vi.unstubAllEnvs();
vi.useRealTimers();

/** Vitest gives up after one second, which a busy machine can take for anything, and has no setting for it. */
const WAIT_TIMEOUT_MS = 15_000;

const withTimeout = (options: Parameters<typeof vi.waitFor>[1] = {}) =>
  typeof options === "number" ? options : { timeout: WAIT_TIMEOUT_MS, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, withTimeout(options));
vi.waitUntil = (check, options) => waitUntil(check, withTimeout(options));
