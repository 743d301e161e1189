// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { StrokeRecord } from "../../realtime/events/drawing";
import { useStageDrawing } from "./useStageDrawing";

const socket = new EventEmitter();
vi.mock("../../realtime/socket", () => ({ getSocket: () => socket, onSocketChange: () => () => {} }));
vi.mock("../../playback/sync/serverClock", () => ({ serverNow: () => 1000, useServerTimeSync() {} }));

let stage: ReturnType<typeof useStageDrawing>;
function Stage() {
  stage = useStageDrawing("dailies", "7");
  return null;
}

it.each(["switch-source", "dam-source-changed"])("%s takes the marks on the former source away", (change) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.createElement("div"));
  act(() => root.render(<Stage />));
  const points = [{ x: 0, y: 0, timestamp: 0 }];
  const former = StrokeRecord.parse({ id: "former", ttl: 0, createdAt: 999, points });
  const marks = () => stage.strokes.getStrokes().map(({ id }) => id);

  socket.emit("draw-stroke", { streamId: "7", stroke: former });
  socket.emit(change, { roomId: "8" });
  expect(marks()).toEqual(["former"]);
  socket.emit(change, { roomId: "7" });
  expect(marks()).toEqual([]);
  // Each video that starts makes the service send the living marks again.
  socket.emit("sync-strokes", {
    streamId: "7",
    strokes: [former, { ...former, id: "new", createdAt: 1001 }],
  });
  expect(marks()).toEqual(["new"]);
  act(() => root.unmount());
});
