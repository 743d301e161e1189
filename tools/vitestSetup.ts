import { vi } from "vitest";
import { WAIT_TIMEOUT_MS } from "../local/testLimits";

// Vitest gives up after one second, and has no setting for it.
const withTimeout = (options: Parameters<typeof vi.waitFor>[1] = {}) =>
  typeof options === "number" ? options : { timeout: WAIT_TIMEOUT_MS, ...options };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, options) => waitFor(check, withTimeout(options));
vi.waitUntil = (check, options) => waitUntil(check, withTimeout(options));

// Files that share a process would hear each other's windows.
const { BroadcastChannel } = globalThis;
if (BroadcastChannel) {
  const ownFile = crypto.randomUUID();
  class OwnChannel extends BroadcastChannel {
    constructor(name: string) {
      super(`${name} ${ownFile}`);
    }
  }
  // No stub, which a test may take back; and some environments have the class as a getter.
  Object.defineProperty(globalThis, "BroadcastChannel", {
    value: OwnChannel,
    configurable: true,
    writable: true,
  });
}
