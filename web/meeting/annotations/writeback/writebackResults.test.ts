// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { deliver } from "../../../realtime/hear";
import { connectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { toast } from "../../../ui/toast";
import { AnnotationCollector } from "./annotationCollector";

vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));

it("reports a drawing that was forwarded, and whose result doesn't come", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const warn = vi.spyOn(toast, "warning");
  connectWebSocket("iris");
  testSocket().open("a");
  for (const event of ["annotation-writeback-query", "annotation-commit"])
    testSocket().on(event, (_body, reply) => reply({ enabled: true, forwarded: true }));
  const video = { streamId: "7", element: () => null, getMediaTimeSec: () => 20 };
  const draw = async () => {
    const collector = new AnnotationCollector({
      ...video,
      isCaptureBlocked: true,
      isSaved: true,
      isDrawing: true,
    });
    collector.add(StrokeRecord.parse({ id: "1", ttl: 0, createdAt: 0, points: [{ x: 0, y: 0 }] }));
    await vi.advanceTimersByTimeAsync(4000);
  };
  const giveResult = () => deliver("annotation-writeback-result", { ok: true });

  await draw();
  giveResult();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(warn).not.toHaveBeenCalled();

  await draw();
  await draw();
  giveResult();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(warn.mock.calls.map(([title]) => title)).toEqual(["Annotation may not have been saved"]);
});
