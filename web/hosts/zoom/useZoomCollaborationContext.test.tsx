// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useZoomCollaborationContext } from "./useZoomCollaborationContext";

let context = "inCollaborate";
vi.mock("../../platform/zoomSdk", () => ({ getZoomRunningContext: async () => ({ context }) }));

const reports: string[] = [];

function Page({ name, skipInitialCheck }: { name: string; skipInitialCheck?: boolean }) {
  useZoomCollaborationContext({
    skipInitialCheck,
    onContextCheck: (isIn) => reports.push(`${name} ${isIn}`),
  });
  return null;
}

it("asks shortly after the start, unless skipped, and twice after a resize of 5 pixels", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  window.history.replaceState({}, "", "/zoom/login");
  await act(async () =>
    createRoot(document.createElement("div")).render(
      <>
        <Page name="asks" />
        <Page name="waits" skipInitialCheck />
      </>,
    ),
  );
  await vi.advanceTimersByTimeAsync(499);
  expect(reports).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(reports).toEqual(["asks true"]);
  for (const innerWidth of [window.innerWidth + 4, window.innerWidth + 5]) {
    Object.assign(window, { innerWidth });
    window.dispatchEvent(new Event("resize"));
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(reports).toEqual(["asks true", "asks true", "waits true"]);
  context = "inMeeting";
  await vi.advanceTimersByTimeAsync(500);
  expect(reports.slice(3)).toEqual(["asks false", "waits false"]);
});
