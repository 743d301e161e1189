// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, it, vi } from "vitest";
import { EmptyView } from "./EmptyView";

const connection = vi.hoisted(() => ({ isConnected: true }));
vi.mock("../../realtime/socket", () => ({ useWebSocket: () => connection }));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("doesn't wait for a presentation that it couldn't hear of", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  const host = document.createElement("div");
  const root = createRoot(host);
  const showAfter = async (isConnected: boolean, delayMs: number) => {
    connection.isConnected = isConnected;
    act(() => root.render(<EmptyView />));
    await act(() => vi.advanceTimersByTimeAsync(delayMs));
    return host.querySelector("h1")?.textContent;
  };
  expect(await showAfter(false, 1_000)).toBe("No active presentations");
  expect(await showAfter(false, 5_000)).toBe("No connection to the meeting");
  expect(await showAfter(true, 0)).toBe("No active presentations");
  act(() => root.unmount());
});
