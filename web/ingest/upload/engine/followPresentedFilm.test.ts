// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { latestFilmAtom } from "../../../playback/publisher/presentedFilm";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { testRecord } from "../../../playback/sync/testing/records";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../../realtime/events/playback";
import { connectWebSocket, disconnectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { heldRoomAtom } from "../../../stores/activityState";
import { progressiveSeekHandlerAtom } from "../../../stores/progressiveSeek";
import { sharedStore } from "../../../stores/sharedStore";
import { followPresentedFilm } from "./followPresentedFilm";

vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));

afterEach(disconnectWebSocket);

it("uploads next where the room begins and has jumped to, and tells pages that wait for it", async () => {
  connectWebSocket("iris");
  const reports: PlaybackRecordCommand[] = [];
  testSocket().on("playback-command", (command) => {
    if (command.action === "progressive") reports.push(command);
  });
  const handler = vi.fn(async (localPosition: number) => ({ localPosition }));
  sharedStore.set(heldRoomAtom, { roomId: "r1", pipeline: "buffered" });
  let version = 0;
  const show = (film: Partial<PlaybackRecord>) => {
    const record = testRecord({ sealed: false, version: ++version, ...film });
    getPlaybackRecordChannel().adopt("r1", record);
    sharedStore.set(latestFilmAtom, record);
  };
  show({ anchorPos: 20 });
  const stop = followPresentedFilm();
  // The file has just been analysed.
  sharedStore.set(progressiveSeekHandlerAtom, { assetId: "clip", handler });
  show({ anchorPos: 20.04 });
  show({ seekId: "jump", anchorPos: 40 });
  show({ seekId: "jump", anchorPos: 40.04 });
  show({ seekId: "other", anchorPos: 50, assetId: "other" });
  show({ seekId: "late", anchorPos: 50, sealed: true });
  await vi.waitFor(() => expect(reports).toHaveLength(2));
  stop();
  expect(handler.mock.calls).toEqual([[20], [40]]);
  expect(reports.at(-1)).toMatchObject({ position: 40, localPos: 40, seekId: "jump" });
});
