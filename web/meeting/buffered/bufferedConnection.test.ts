// @vitest-environment jsdom
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { type BufferedPlaybackState, damPlaybackStateAtom } from "../../playback/sync/playbackState";
import { testRecord } from "../../playback/sync/testing/records";
import type { DamMetadata } from "../../realtime/events/files";
import type { PlaybackRecord } from "../../realtime/events/playback";
import type { StreamEntry, WatchAnswer } from "../../realtime/events/streams";
import { deliver } from "../../realtime/hear";
import { watchBlockAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { updateHardwareBlock } from "../streams/watchAnswers";
import { WatchStreamError } from "../streams/watchErrors";
import { BufferedConnection, type BufferedTarget } from "./bufferedConnection";
import { StaleSourceTracker } from "./staleSourceTracker";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const entry = (roomId: string, streamType: StreamEntry["streamType"]) => ({
  roomId,
  streamType,
  userId: "u",
  userName: "Ada",
});
const STREAMS = [
  entry("1", "webrtc"),
  entry("2", "dam"),
  entry("3", "dam"),
  entry("4", "buffered-screenshare"),
];

function file(name: string, rest: Partial<DamMetadata> = {}, query = ""): DamMetadata {
  const url = `/${name}.m3u8${query}`;
  return {
    assetId: `${name}.mp4`,
    damType: "local",
    mode: "remux",
    manifestUrls: { high: url, low: url },
    ...rest,
  };
}

/** A meeting whose service answers each watch request with `service.answer`, 100 ms later. */
function meeting(damMetadata = file("a")) {
  const service = { answer: { damMetadata } as Partial<WatchAnswer> | Error, watches: [] as string[] };
  const seen = {
    reach: [] as string[],
    removed: [] as unknown[],
    reports: [] as object[],
    dropped: [] as unknown[],
    cookies: [] as string[],
  };
  const records = new PlaybackRecordChannel(() => ({ connected: true, emit() {} }));
  const connection = new BufferedConnection({
    meetingId: "m",
    async watch(roomId) {
      const { answer } = service;
      service.watches.push(roomId);
      await new Promise((resolve) => setTimeout(resolve, 100));
      if (answer instanceof Error) throw answer;
      return { roomId, userId: "u", streamType: "dam", ...answer };
    },
    removeStream: (...call) => seen.removed.push(call),
    onGivenUp: (roomId) => seen.reach.push(`no ${roomId}`),
    onReached: () => seen.reach.push("yes"),
    authorize: ({ kind }) => seen.cookies.push(kind),
    prefetch() {},
    onClientChanged() {},
    random: () => 0.5,
    records,
    tracker: new StaleSourceTracker({
      report: (report) => seen.reports.push(report),
      trackDropped: ({ kind }) => seen.dropped.push(kind),
    }),
  });
  onTestFinished(connection.listen());
  let version = 0;
  return {
    connection,
    service,
    seen,
    data: () => connection.client?.getDAMStreamData(),
    show(activeRoomId: string | null, rest: Partial<BufferedTarget> = {}, thenMs = 100) {
      connection.want({ streams: STREAMS, activeRoomId, blockedRoomId: null, ...rest });
      return pass(thenMs);
    },
    send: (event: string, payload?: object) => deliver(event, { roomId: "2", ...payload }),
    record: (assetId: string, epoch: number, rest: Partial<PlaybackRecord> = {}) =>
      records.adopt(
        "2",
        testRecord({ roomId: "2", assetId, epoch, version: ++version, sealed: false, ...rest }),
      ),
  };
}

describe("which room gets the client", () => {
  test.each<[rule: string, active: string | null, rest: Partial<BufferedTarget>, roomId?: string]>([
    ["the active one", "3", {}, "3"],
    ["none while a live room is active", "1", {}, undefined],
    ["none while nothing is on the stage", null, {}, undefined],
    ["none while it is blocked", "2", { blockedRoomId: "2" }, undefined],
  ])("%s", async (_rule, active, rest, roomId) => {
    const { connection, show } = meeting();
    await show(active, rest);
    expect(connection.client?.roomId).toBe(roomId);
  });

  test("a new one when the room is another presenter's after an outage", async () => {
    const { connection, show } = meeting();
    await show("2");
    const former = connection.client;
    await show("2", { streams: [{ ...entry("2", "dam"), userId: "v" }] });
    expect(connection.client?.roomId).toBe("2");
    expect(connection.client).not.toBe(former);
  });

  test("a room's next file lifts the block that the last one's hardware DRM caused", () => {
    const { send } = meeting();
    sharedStore.set(watchBlockAtom, { roomId: "2", reason: "hardware_drm_unsupported" });
    send("dam-source-changed", { damStats: file("b") });
    expect(sharedStore.get(watchBlockAtom)).toBeNull();
  });

  test("a file that replaces a protected one while the device is being checked is played", async () => {
    const refuseLate = () => new Promise((_, reject) => setTimeout(() => reject(new Error()), 1000));
    Object.assign(navigator, { requestMediaKeySystemAccess: refuseLate });
    const drmConfig = { hardwareDrm: true };
    const { service, data, show, send } = meeting(file("a", { drmConfig }));
    await show("2");
    updateHardwareBlock("2", drmConfig);
    service.answer = { damMetadata: file("b") };
    send("dam-source-changed", { damStats: file("b") });
    await pass(10_000);
    expect([data()?.assetId, sharedStore.get(watchBlockAtom)]).toEqual(["b.mp4", null]);
  });

  test("a response for a room that has left the stage makes no client, and the old client ends", async () => {
    const { connection, show } = meeting();
    await show("2");
    const first = connection.client;
    await show("3", {}, 50);
    await show("1", {}, 1000);
    expect([first?.getStream(), connection.client]).toEqual([null, null]);
  });

  test("failed set-ups back off; after the fifth the room can't be reached, until a further one succeeds", async () => {
    const { connection, service, seen, show } = meeting();
    service.answer = {};
    await show("2");
    for (const [index, delayMs] of [2000, 4000, 8000, 16_000].entries()) {
      await pass(delayMs - 1);
      expect([service.watches.length, seen.reach]).toEqual([index + 1, []]);
      await pass(101);
    }
    expect(seen.reach).toEqual(["no 2"]);
    service.answer = { damMetadata: file("a") };
    await pass(30_100);
    expect([connection.client?.roomId, seen.reach, seen.removed]).toEqual(["2", ["no 2", "yes"], []]);
  });

  test("a blocking refusal is not retried until the viewer asks", async () => {
    const { connection, service, show } = meeting();
    service.answer = new WatchStreamError("", "drm_check_failed");
    await show("2", {}, 60_000);
    service.answer = { damMetadata: file("a") };
    connection.tryAgain();
    await pass(100);
    expect([service.watches, connection.client?.roomId]).toEqual([["2", "2"], "2"]);
  });

  test("a reconnect repeats a request that may have been lost", async () => {
    const { connection, service, show } = meeting();
    await show("2", {}, 50);
    connection.watchAgain();
    await pass(100);
    expect([service.watches, connection.client?.roomId]).toEqual([["2", "2"], "2"]);
  });

  test.each([
    ["2", { damMetadata: file("a", { duration: 90 }) }, 90, "viewer"],
    ["4", { streamId: "s9", server: { wsUrl: "wss://m.example/eu/10.0.0.1" } }, undefined, "screenshare"],
  ])(
    "after a reconnect room %s is watched again, and its client goes on with a valid cookie",
    async (roomId, answer, duration, cookie) => {
      const { connection, service, seen, data, show } = meeting();
      service.answer = answer;
      await show(roomId);
      const { client } = connection;
      connection.watchAgain();
      await pass(100);
      expect([service.watches, data()?.duration]).toEqual([[roomId, roomId], duration]);
      expect(connection.client).toBe(client);
      expect(seen.cookies).toEqual([cookie, cookie]);
    },
  );

  test("a screenshare plays from its media server, and leaves the list when its source is gone", async () => {
    const { connection, service, seen, data, show } = meeting();
    service.answer = { streamId: "s9", server: { wsUrl: "wss://m.example/eu/10.0.0.1" }, drmConfig: {} };
    await show("4");
    expect(data()?.manifestUrls?.high).toBe(
      `${location.origin}/mediamtx/eu/10.0.0.1/drm-hls/s9/index.m3u8?cookieCheck=1`,
    );
    for (const roomId of ["2", "4"]) connection.noteSourceGone(roomId);
    expect([connection.client, seen.removed]).toEqual([null, [["4"]]]);
  });
});

describe("following the source", () => {
  test("a record that overtakes its source change costs no re-fetch; a repeated change is dropped", async () => {
    const { connection, service, seen, data, show, send, record } = meeting();
    await show("2");
    record("b", 8);
    await pass(3000);
    const change = () => send("dam-source-changed", { epoch: 8, damStats: file("b") });
    change();
    connection.client?.updateStream({ videoTime: 5 });
    change();
    await pass(20_000);
    expect(data()).toMatchObject({ assetId: "b.mp4", videoTime: 5 });
    expect([service.watches.length, seen.reports, seen.dropped]).toEqual([1, [], ["source_changed_late"]]);
  });

  test("of two quick changes the later one counts, also when the first is told last", async () => {
    const { data, show, send, record } = meeting();
    await show("2");
    record("c", 9);
    send("dam-source-changed", { epoch: 9, damStats: file("c") });
    send("dam-source-changed", { epoch: 8, damStats: file("b") });
    expect(data()?.assetId).toBe("c.mp4");
  });

  test("a lost source change is made up for by a re-fetch, with the new file's protection", async () => {
    const { service, seen, data, show, record } = meeting();
    await show("2");
    service.answer = { damMetadata: file("b", { drmConfig: { hardwareDrm: false } }) };
    record("b", 8);
    await pass(4100);
    expect(data()).toMatchObject({ assetId: "b.mp4", drmConfig: { hardwareDrm: false } });
    expect(seen.reports).toMatchObject([
      { outcome: "recovered", refetches: 1, staleMs: 4100, playingAssetId: "a" },
    ]);
  });

  test("a player that stays on the old asset is re-fetched three times", async () => {
    const { service, seen, show, record } = meeting();
    await show("2");
    const playback = { playerAssetId: "old.mp4", roomId: "2" } as BufferedPlaybackState;
    sharedStore.set(damPlaybackStateAtom, playback);
    record("a", 8);
    await pass(60_000);
    sharedStore.set(damPlaybackStateAtom, null);
    expect([service.watches.length, seen.reports]).toMatchObject([
      4,
      [{ outcome: "still_stale", refetches: 3 }],
    ]);
  });

  test("a refresh that a source change overtook is dropped", async () => {
    const { seen, data, show, send, record } = meeting();
    await show("2");
    record("b", 8);
    await pass(4050);
    send("dam-source-changed", { epoch: 8, damStats: file("b") });
    await pass(100);
    expect([data()?.assetId, seen.dropped]).toEqual(["b.mp4", ["refresh_after_switch"]]);
  });

  test("news of an upload that are for an earlier seek are counted once, those from before the visit never", async () => {
    const { seen, show, record } = meeting(file("a", { playbackState: { updatedAt: 2500 } }));
    await show("2");
    const progressive = (atServerMs: number, seekId: string) => ({
      sealed: false,
      seekId: "latest",
      progressive: { atServerMs, assetPos: 40, localPos: 40, seekId },
    });
    record("a", 7, progressive(500, "former"));
    expect(seen.dropped).toEqual([]);
    record("a", 7, progressive(1000, "latest"));
    for (const atServerMs of [2000, 3000]) record("a", 7, progressive(atServerMs, "former"));
    expect(seen.dropped).toEqual(["resolve_old_seek"]);
  });

  test("thumbnails that came as an event survive a refresh that doesn't name any", async () => {
    const { connection, data, show, send } = meeting();
    await show("2");
    send("dam-sprites-ready", { assetId: "a.mp4", spriteUrl: "/s.jpg", vttUrl: "/s.vtt" });
    connection.watchAgain();
    await pass(100);
    expect(data()).toMatchObject({ spriteUrl: "/s.jpg", vttUrl: "/s.vtt" });
  });

  test("a sealed channel is refreshed until its URL names the end", async () => {
    const channel = (query: string) => file("a", { damType: "mediapackage" }, query);
    const { connection, service, show, record } = meeting(channel("?start=1"));
    await show("2");
    record("a", 7, { sealed: true });
    record("a", 7, { sealed: true });
    await pass(3000);
    service.answer = { damMetadata: channel("?start=1&end=9") };
    await pass(60_000);
    expect([service.watches.length, connection.client?.isVODMode]).toEqual([4, true]);
  });

  test("a change to a protected file takes the PlayReady manifest once the device's check has found it", async () => {
    const grantLate = () => new Promise((resolve) => setTimeout(() => resolve({}), 1000));
    Object.assign(navigator, { requestMediaKeySystemAccess: grantLate });
    const { data, show, send } = meeting();
    await show("2");
    const drmConfig = { hardwareDrm: true, playready: { licenseUrl: "/license" } };
    send("dam-source-changed", { damStats: file("b", { drmConfig, playreadyManifestUrl: "/pr.m3u8" }) });
    expect(data()?.manifestUrls?.high).toBe("/b.m3u8");
    await pass(1000);
    expect(data()?.manifestUrls?.high).toBe("/pr.m3u8");
  });
});
