// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { useZoomCollaborationContext } from "./useZoomCollaborationContext";

let context = "inCollaborate";
vi.mock("../../platform/zoomSdk", () => ({ getZoomRunningContext: async () => ({ context }) }));

const reports: boolean[] = [];

function Page() {
  useZoomCollaborationContext({ onContextCheck: (isIn) => reports.push(isIn) });
  return null;
}

it("asks twice after a resize of 5 pixels", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  window.history.replaceState({}, "", "/zoom/login");
  await act(async () => createRoot(document.createElement("div")).render(<Page />));
  for (const innerWidth of [window.innerWidth + 4, window.innerWidth + 5]) {
    Object.assign(window, { innerWidth });
    window.dispatchEvent(new Event("resize"));
    await vi.advanceTimersByTimeAsync(0);
  }
  expect(reports).toEqual([true]);
  context = "inMeeting";
  await vi.advanceTimersByTimeAsync(500);
  expect(reports).toEqual([true, false]);
});
