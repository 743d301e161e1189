import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../realtime/events/playback";
import { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { applyPlaybackAction } from "./applyPlaybackAction";
import { fileIdentity, recordMatchesWebrtcFile } from "./fileIdentity";
import {
  createBelowRealTimeDetector,
  PERIODIC_ACK_MS,
  type PublisherPlayer,
  runPublisherPlaybackSync,
} from "./publisherPlaybackSync";

/** A paused player at 0 that needs 100 ms for an exact pause. */
function following(change: Partial<PublisherPlayer> = {}) {
  const acks: (number | undefined)[] = [];
  const landed: number[] = [];
  const socket = {
    connected: true,
    emit(_event: string, body: unknown) {
      const { action, reportedPos } = body as PlaybackRecordCommand;
      if (action === "ack") acks.push(reportedPos);
    },
  };
  const channel = new PlaybackRecordChannel(() => socket);
  const local = { currentTime: 0, isPlaying: false, loop: false };
  const controls = {
    setLoop() {},
    play: () => Object.assign(local, { isPlaying: true }),
    pause() {},
    seek() {},
    async pauseExactAt(time: number) {
      await new Promise((resolve) => setTimeout(resolve, 100));
      landed.push(time);
      local.currentTime = time;
      return true;
    },
  };
  const watch = new AbortController();
  const player: PublisherPlayer = {
    pipe: "webrtc",
    periodicAckMs: PERIODIC_ACK_MS,
    getLocal: () => local,
    getReport: () => ({ reportedPos: local.currentTime }),
    apply: (action, record) => applyPlaybackAction(controls, action, record),
    ...change,
  };
  runPublisherPlaybackSync(channel, "1", player, watch.signal);
  let version = 0;
  async function push(fields: Partial<PlaybackRecord>, waitMs = 200) {
    channel.adopt("1", {
      ...{ v: 1, roomId: "1", epoch: 1, version: ++version, assetId: "webrtc-file:1:ab", kind: "file" },
      ...{ pipe: "webrtc", state: "paused", anchorPos: 0, anchorServerMs: Date.now(), rate: 1, loop: false },
      ...{ duration: 10, sealed: true },
      ...fields,
    });
    await vi.advanceTimersByTimeAsync(waitMs);
  }
  return { push, acks, landed, local, stop: () => watch.abort() };
}

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

it("applies only the newest of the records that arrive while the player is busy", async () => {
  const { push, landed, acks } = following();
  await push({ anchorPos: 1 }, 10);
  await push({ anchorPos: 2 }, 10);
  await push({ anchorPos: 3 }, 300);
  expect(landed).toEqual([1, 3]);
  expect(acks).toEqual([1, 3]);
});

it("follows a step of less than the general tolerance, once for each anchor", async () => {
  const { push, landed, local } = following();
  await push({ anchorPos: 0.02 });
  local.currentTime = 0;
  await push({ anchorPos: 0.02 });
  expect(landed).toEqual([0.02]);
});

it("never pauses past the last frame", async () => {
  const { push, landed } = following();
  await push({ anchorPos: 10 });
  expect(landed[0]).toBeCloseTo(10 - 1 / 60, 6);
});

it.each<[record: string, Partial<PlaybackRecord>]>([
  ["of another pipe", { pipe: "hls" }],
  ["of another file", { assetId: "webrtc-file:1:cd" }],
])("neither applies nor acknowledges a record %s", async (_record, fields) => {
  const { push, landed, acks } = following({
    isForSource: (record) => recordMatchesWebrtcFile(record, "ab"),
  });
  await push({ anchorPos: 1, ...fields });
  expect([landed, acks]).toEqual([[], []]);
});

it("acknowledges periodically while the room plays, and not after its end", async () => {
  const { push, acks, stop } = following();
  await push({}, 3 * PERIODIC_ACK_MS);
  expect(acks).toHaveLength(1);
  await push({ state: "playing" }, 2 * PERIODIC_ACK_MS);
  expect(acks).toHaveLength(4);
  stop();
  await push({ state: "playing", anchorPos: 5 }, 2 * PERIODIC_ACK_MS);
  expect(acks).toHaveLength(4);
});

it("reports slow playback once for each record", () => {
  const detect = createBelowRealTimeDetector();
  const samples: [key: string, position: number, seconds: number][] = [
    ["1:1", 0, 0],
    ["1:1", 4, 5],
    ["1:1", 8, 10],
    ["1:1", 16, 20],
    ["1:2", 16, 22],
    ["1:2", 26, 32],
    ["1:2", 31, 42],
  ];
  const rates = samples.map(([key, position, seconds]) => detect(key, position, seconds * 1000));
  expect(rates).toEqual([null, null, 0.8, null, null, null, 0.5]);
});

it("names a file as every other publisher does", () => {
  expect([fileIdentity(null, "", "abc"), fileIdentity()]).toEqual(["1a47e90bbdd5594d", null]);
});
