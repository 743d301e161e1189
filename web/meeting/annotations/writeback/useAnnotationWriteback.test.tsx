// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { useAnnotationWriteback } from "./useAnnotationWriteback";

const sent: string[] = [];
const socket = {
  connected: true,
  on() {},
  off() {},
  timeout: () => ({
    async emitWithAck(event: string) {
      sent.push(event);
      return { enabled: true, forwarded: true };
    },
  }),
};
vi.mock("../../../realtime/socket", () => ({ getSocket: () => socket, onSocketChange: () => () => {} }));

const video = { videoRef: { current: null }, getMediaTimeSec: () => 20, isCaptureBlocked: true };
let stage: ReturnType<typeof useAnnotationWriteback>;

function Stage({ assetId, fileRoomId }: { assetId: string; fileRoomId: string }) {
  stage = useAnnotationWriteback({ fileRoomId, assetId, ...video });
  return null;
}

beforeEach(() => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("sends a drawing at once when the room shows the next file, but not when the room changes", async () => {
  const root = createRoot(document.createElement("div"));
  const show = (assetId: string, fileRoomId = "7") =>
    act(async () => root.render(<Stage {...{ assetId, fileRoomId }} />));
  const points = [{ x: 0, y: 0, timestamp: 0 }];
  const draw = () => stage.onLocalStroke(StrokeRecord.parse({ id: "1", ttl: 0, createdAt: 0, points }));

  await show("first");
  draw();
  await show("second");
  await vi.advanceTimersByTimeAsync(100);
  expect(sent).toEqual(["annotation-writeback-query", "annotation-commit"]);

  draw();
  await show("third", "8");
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toHaveLength(2);
  act(() => root.unmount());
});
