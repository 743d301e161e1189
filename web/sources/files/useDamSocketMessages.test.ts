// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { uploadQueue } from "../../ingest/upload/queue/uploadQueue";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import type { SeatRecord } from "../../streaming/seat/seatRecord";
import { setPublisherRoomId, setSelectedSource } from "../../streaming/store/presentationSetters";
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
    id: "77",
    status: "processing",
  });
  onTestFinished(listenToDamMessages({ current: { onPrepareError: () => uploadQueue.clearQueue() } }));
  testSocket().emit("dam-prepare-error", { assetId: "77", damType: "box", error: "It is damaged." });
  expect(shown.mock.calls[0]?.slice(0, 2)).toEqual(["Failed to prepare file", "It is damaged.\nReel.mov"]);
});

interface Outcome {
  isLive: boolean;
  isSelected: boolean;
  isTold: boolean;
}
const GOES_ON: Outcome = { isLive: true, isSelected: true, isTold: false };

it.each<[rule: string, reason: string, reconnectsAfterMs: number, outcome: Outcome, isStartedHere?: boolean]>(
  [
    ["a short loss keeps the presentation", "transport close", 59_000, GOES_ON],
    [
      "a long one ends it, and the presenter can start it again",
      "transport close",
      60_000,
      { isLive: false, isSelected: true, isTold: true },
    ],
    ["a service that is renewed keeps it too", "io server disconnect", 59_000, GOES_ON],
    [
      "the page's own disconnect ends it at once",
      "io client disconnect",
      0,
      { isLive: false, isSelected: false, isTold: true },
    ],
    [
      "a file that another device presents goes on without this one",
      "transport close",
      60_000,
      GOES_ON,
      false,
    ],
  ],
)("%s", async (_rule, reason, reconnectsAfterMs, outcome, isStartedHere = true) => {
  const warning = vi.spyOn(toast, "warning").mockClear().mockReturnValue();
  const film: SelectedSource = { type: "dam", damFile: { assetId: "a", name: "", damType: "local" } };
  setPublisherRoomId("1", film);
  setSelectedSource(film);
  const record: SeatRecord = { roomId: "1", pipeline: "buffered", sources: [], connections: [] };
  vi.spyOn(ownSeat, "record").mockReturnValue(isStartedHere ? record : null);
  vi.spyOn(ownSeat, "release").mockImplementation(async () => {
    setPublisherRoomId(null);
    return { failure: null };
  });
  for (const current of [{}, {}]) onTestFinished(listenToDamMessages({ current }));
  if (reason === "io client disconnect") disconnectWebSocket();
  else testSocket().lose(reason);
  await vi.advanceTimersByTimeAsync(reconnectsAfterMs);
  testSocket().open("b");
  await vi.advanceTimersByTimeAsync(61_000);
  expect({
    isLive: sharedStore.get(publisherRoomIdAtom) !== null,
    isSelected: sharedStore.get(selectedSourceAtom) !== null,
    isTold: warning.mock.calls.length === 1,
  }).toEqual(outcome);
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
