// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import type { SeatRecord } from "../../streaming/seat/heldSeat";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { setPublisherRoomId } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { listenToDamMessages } from "./useDamSocketMessages";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

beforeEach(() => {
  vi.useFakeTimers();
  connectWebSocket("iris");
  testSocket().open("a");
});
afterEach(() => {
  disconnectWebSocket();
  vi.useRealTimers();
});

it("names the file that could not be prepared, which the lists then drop", () => {
  const shown = vi.spyOn(toast, "error").mockReturnValue();
  uploadQueue.addToQueue({
    source: "box",
    fileName: "Reel.mov",
    providerAssetId: "77",
    status: "processing",
  });
  onTestFinished(listenToDamMessages({ current: { onPrepareError: () => uploadQueue.clearQueue() } }));
  testSocket().emit("dam-prepare-error", { assetId: "77", damType: "box", error: "It is damaged." });
  expect(shown.mock.calls[0]?.slice(0, 2)).toEqual(["Failed to prepare file", "Reel.mov: It is damaged."]);
});

it.each<[rule: string, reason: string, reconnectsAfterMs: number, resets: number, isStartedHere?: boolean]>([
  ["a short loss keeps the presentation", "transport close", 59_000, 0],
  ["a long one ends it, once for all lists", "transport close", 60_000, 1],
  ["a service that is renewed keeps it too", "io server disconnect", 59_000, 0],
  ["the page's own disconnect ends it at once", "io client disconnect", 0, 1],
  ["a file that another device presents goes on without this one", "transport close", 60_000, 0, false],
])("%s", (_rule, reason, reconnectsAfterMs, resets, isStartedHere = true) => {
  const reset = vi.spyOn(streaming, "resetStreaming").mockClear().mockResolvedValue();
  const warn = vi.spyOn(toast, "warning").mockClear().mockReturnValue();
  setPublisherRoomId("1", {
    type: "dam",
    damFile: { assetId: "a", name: "", damType: "local" },
  });
  const record: SeatRecord = { roomId: "1", pipeline: "buffered", sources: [], connections: [] };
  vi.spyOn(ownSeat, "record").mockReturnValue(isStartedHere ? record : null);
  for (const current of [{}, {}]) onTestFinished(listenToDamMessages({ current }));
  testSocket().lose(reason);
  vi.advanceTimersByTime(reconnectsAfterMs);
  testSocket().open("b");
  vi.advanceTimersByTime(61_000);
  expect(reset).toHaveBeenCalledTimes(resets);
  expect(warn, "the presenter is told").toHaveBeenCalledTimes(resets);
});

it("tells the lists that they have missed something also when the page has opened another channel", () => {
  const onSocketReconnect = vi.fn();
  onTestFinished(listenToDamMessages({ current: { onSocketReconnect } }));
  disconnectWebSocket();
  connectWebSocket("iris");
  testSocket().open("b");
  vi.advanceTimersByTime(2_000);
  expect(onSocketReconnect).toHaveBeenCalledOnce();
});
