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

function Stage({ assetId }: { assetId: string }) {
  stage = useAnnotationWriteback({ fileRoomId: "7", assetId, ...video });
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

it("never saves a drawing with the next file that the room shows", async () => {
  const root = createRoot(document.createElement("div"));
  const show = (assetId: string) => act(async () => root.render(<Stage assetId={assetId} />));
  const points = [{ x: 0, y: 0, timestamp: 0 }];
  const draw = () => stage.onLocalStroke(StrokeRecord.parse({ id: "1", ttl: 0, createdAt: 0, points }));

  await show("first");
  draw();
  await show("second");
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual([]);

  draw();
  await show("second");
  await vi.advanceTimersByTimeAsync(5000);
  expect(sent).toEqual(["annotation-writeback-query", "annotation-commit"]);
  act(() => root.unmount());
});
