// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { streamViewerCountsAtom, withLoadingTimes } from "../../playback/sync/streamViewerCounts";
import { sharedStore } from "../../stores/sharedStore";
import { useViewerWatchStates } from "./useViewerWatchStates";

const Probe = () => useViewerWatchStates(true).notConnected.map(([{ name }]) => name);

it("leaves a viewer who loads among the connected ones for ten seconds", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const host = document.createElement("div");
  const root = createRoot(host);
  const report = (state: string) =>
    sharedStore.set(streamViewerCountsAtom, ({ room }) => ({
      room: {
        active: 0,
        total: 1,
        viewers: withLoadingTimes(
          [{ userId: "ann", state, participant: { name: "Ann" } }],
          room?.viewers,
          performance.now(),
        ),
      },
    }));
  const after = async (ms: number, state?: string) => {
    await act(async () => {
      await vi.advanceTimersByTimeAsync(ms);
      if (state) report(state);
    });
    return host.textContent;
  };
  act(() => root.render(<Probe />));
  expect(await after(60_000, "loading")).toBe("");
  expect(await after(9_000, "loading"), "reported again").toBe("");
  expect(await after(1_000)).toBe("Ann");
  expect(await after(0, "playing")).toBe("");
  expect(await after(0, "stalled")).toBe("Ann");
  act(() => root.unmount());
  vi.useRealTimers();
});
