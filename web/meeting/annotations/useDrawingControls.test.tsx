// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { meetingPermissionsAtom, NO_MEETING_PERMISSIONS } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { type DrawingControls, useDrawingControls } from "./useDrawingControls";

let drawing: DrawingControls;
function Probe({ hasVideo }: { hasVideo: boolean }) {
  drawing = useDrawingControls("dailies", hasVideo);
  return null;
}

it("pauses drawing while the stage has no video, which hides the button that would end it", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  sharedStore.set(meetingPermissionsAtom, { ...NO_MEETING_PERMISSIONS, canDraw: true });
  const root = createRoot(document.createElement("div"));
  const show = (hasVideo: boolean) => {
    act(() => root.render(<Probe hasVideo={hasVideo} />));
    return [drawing.canDraw, drawing.isDrawing];
  };
  show(true);
  act(() => drawing.startDrawing());
  expect(show(true)).toEqual([true, true]);
  expect(show(false)).toEqual([false, false]);
  expect(show(true)).toEqual([true, true]);
  act(() => root.unmount());
});
