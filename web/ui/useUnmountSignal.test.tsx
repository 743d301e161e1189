// @vitest-environment jsdom
import { act, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useUnmountSignal } from "./useUnmountSignal";

let unmountSignal: ReturnType<typeof useUnmountSignal> | undefined;
function Form() {
  unmountSignal = useUnmountSignal();
  return null;
}

it("aborts when the component unmounts, and not when React only repeats its effects", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  act(() =>
    root.render(
      <StrictMode>
        <Form />
      </StrictMode>,
    ),
  );
  const signal = unmountSignal?.();
  expect(signal?.aborted).toBe(false);
  act(() => root.unmount());
  expect(signal?.aborted).toBe(true);
});
