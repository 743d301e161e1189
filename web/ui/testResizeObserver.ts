import { vi } from "vitest";

/** For tests: jsdom has no `ResizeObserver`. This one never reports a size. */
export const stubResizeObserver = () =>
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  );
