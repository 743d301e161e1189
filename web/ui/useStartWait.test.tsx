// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { useStartWait } from "./useStartWait";

afterEach(() => void vi.useRealTimers());

function Probe({ hasStarted = false, isStarting = true }) {
  return String(useStartWait(hasStarted, isStarting));
}

function mountProbe() {
  const host = document.createElement("div");
  const root = createRoot(host);
  return (props: Parameters<typeof Probe>[0]) => {
    act(() => root.render(<Probe {...props} />));
    return host;
  };
}

it("ends at the first frame, or after one second without one", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  const show = mountProbe();
  expect([{}, { hasStarted: true }, {}].map((props) => show(props).textContent)).toEqual([
    "false",
    "true",
    "true",
  ]);

  const showSlow = mountProbe();
  const host = showSlow({ isStarting: false });
  act(() => void vi.advanceTimersByTime(5000));
  expect(showSlow({}).textContent).toBe("false");
  act(() => void vi.advanceTimersByTime(1000));
  expect(host.textContent).toBe("true");
});
