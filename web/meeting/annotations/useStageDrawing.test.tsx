// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { StrokeRecord } from "../../realtime/events/drawing";
import { deliver } from "../../realtime/hear";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { useStageDrawing } from "./useStageDrawing";

vi.mock("../../playback/sync/serverClock", () => ({ serverNow: () => 1000, useServerTimeSync() {} }));

let stage: ReturnType<typeof useStageDrawing>;
function Stage() {
  stage = useStageDrawing({ roomId: "dailies", videoRoomId: "7", enableDrawing: true });
  return null;
}

function openStage() {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Stage />));
  onTestFinished(() => act(() => root.unmount()));
}

const points = [{ x: 0, y: 0, timestamp: 0 }];
const marks = () => stage.strokes.getStrokes().map(({ id }) => id);

it("shows what the same person draws and clears on another device, and an echo once", () => {
  sharedStore.set(userCell, { id: "iris", email: "iris@example.com" });
  openStage();
  const own = stage.handleStrokeComplete({ points });
  for (const id of ["elsewhere", own.id]) {
    deliver("draw-stroke", { streamId: "7", userId: "iris", stroke: { ...own, id } });
  }
  expect(marks()).toEqual([own.id, "elsewhere"]);
  deliver("clear-all", { streamId: "7", initiatorId: "iris" });
  expect(marks()).toEqual([]);
});

it.each(["switch-source", "dam-source-changed"])("%s takes the marks on the former source away", (change) => {
  openStage();
  const former = StrokeRecord.parse({ id: "former", ttl: 0, createdAt: 999, points });

  deliver("draw-stroke", { streamId: "7", stroke: former });
  deliver(change, { roomId: "8" });
  expect(marks()).toEqual(["former"]);
  deliver(change, { roomId: "7" });
  expect(marks()).toEqual([]);
  // Each video that starts makes the service send the living marks again.
  deliver("sync-strokes", {
    streamId: "7",
    strokes: [former, { ...former, id: "new", createdAt: 1001 }],
  });
  expect(marks()).toEqual(["new"]);
});
