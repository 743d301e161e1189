// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import type { Socket } from "socket.io-client";
import { afterEach, expect, it, vi } from "vitest";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { storePublisherRoomId } from "../../stores/activityState";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { listenToDamMessages } from "./useDamSocketMessages";

afterEach(() => vi.useRealTimers());

it("names the file that could not be prepared, which the lists then drop", () => {
  const shown = vi.spyOn(toast, "error").mockReturnValue();
  uploadQueue.addToQueue({
    source: "box",
    fileName: "Reel.mov",
    providerAssetId: "77",
    status: "processing",
  });
  const socket = new EventEmitter();
  listenToDamMessages(socket as unknown as Socket, {
    current: { onPrepareError: () => uploadQueue.clearQueue() },
  });
  socket.emit("dam-prepare-error", { assetId: "77", damType: "box", error: "It is damaged." });
  expect(shown.mock.calls[0]?.slice(0, 2)).toEqual(["Failed to prepare file", "Reel.mov: It is damaged."]);
});

it.each<[rule: string, reason: string, reconnectsAfterMs: number, resets: number, isStartedHere?: boolean]>([
  ["a short loss keeps the presentation", "transport close", 59_000, 0],
  ["a long one ends it, once for all lists", "transport close", 60_000, 1],
  ["a service that is renewed keeps it too", "io server disconnect", 59_000, 0],
  ["the page's own disconnect ends it at once", "io client disconnect", 0, 1],
  ["a file that another device presents goes on without this one", "transport close", 60_000, 0, false],
])("%s", (_rule, reason, reconnectsAfterMs, resets, isStartedHere = true) => {
  vi.useFakeTimers();
  const reset = vi.spyOn(streaming, "resetStreaming").mockClear().mockResolvedValue();
  streamingStoreActions.setPublisherRoomId("1", {
    type: "dam",
    damFile: { assetId: "a", name: "", damType: "local" },
  });
  if (!isStartedHere) storePublisherRoomId(null);
  const socket = new EventEmitter();
  for (const current of [{}, {}]) listenToDamMessages(socket as unknown as Socket, { current });
  socket.emit("disconnect", reason);
  vi.advanceTimersByTime(reconnectsAfterMs);
  socket.emit("connect");
  vi.runAllTimers();
  expect(reset).toHaveBeenCalledTimes(resets);
});
