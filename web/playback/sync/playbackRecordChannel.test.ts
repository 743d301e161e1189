// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PlaybackRecord, PlaybackRecordReply } from "../../realtime/events/playback";
import { deliver } from "../../realtime/hear";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { PlaybackRecordChannel } from "./playbackRecordChannel";
import { ScriptedSocket, testRecord } from "./testing/records";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

beforeEach(() => {
  vi.useFakeTimers();
  connectWebSocket("iris");
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  disconnectWebSocket();
  vi.useRealTimers();
});

function setUp(held: PlaybackRecord | null = testRecord()) {
  const socket = new ScriptedSocket();
  const channel = new PlaybackRecordChannel(
    () => socket,
    () => 0.5,
  );
  const push = (fields: Partial<PlaybackRecord>) => channel.adopt("r1", testRecord(fields));
  if (held) push(held);
  async function reply(index: number, answer?: PlaybackRecordReply) {
    socket.sent.at(index)?.reply(answer);
    await vi.advanceTimersByTimeAsync(0);
  }
  return { socket, channel, push, reply };
}

test("records are ordered by epoch and version, and a removed epoch stays removed", () => {
  const { channel, push } = setUp(testRecord({ version: 9 }));
  const heard: unknown[] = [];
  channel.store("r1").subscribe(
    ({ record, previous }) => heard.push([record.epoch, record.version, previous?.version]),
    () => heard.push("removed"),
  );
  push({ epoch: 4, version: 1 });
  push({ epoch: 4, version: 3 });
  push({ epoch: 4, version: 3 });
  push({ epoch: 4, version: 2 });
  push({ epoch: 9, v: 2 });
  deliver("playback-record-removed", { v: 1, roomId: "r1", epoch: 3 });
  deliver("playback-record-removed", { v: 1, roomId: "r1", epoch: 4 });
  push({ epoch: 4, version: 7 });
  push({ epoch: 5, version: 1 });
  expect(heard).toEqual([[4, 1, undefined], [4, 3, 1], "removed", [5, 1, undefined]]);
});

test("Play on the last frame starts the film again, but not right after a step back from there", () => {
  const { socket, channel } = setUp(testRecord({ anchorPos: 59.98 }));
  void channel.control("r1", { action: "play" });
  void channel.control("r1", { action: "pause", pauseAtFileTime: 59.5, step: "backward" });
  void channel.control("r1", { action: "play" });
  expect(socket.bodies("play").map(({ position }) => position)).toEqual([0, undefined]);
});

test("a loop ends where the viewers are, not where the service takes them to be", async () => {
  const looping = testRecord({
    state: "playing",
    anchorPos: 0,
    anchorServerMs: Date.now(),
    duration: 4,
    loop: true,
  });
  const { socket, channel, reply } = setUp(looping);
  // In the sixth round; the five before it had a rest each.
  await vi.advanceTimersByTimeAsync(5 * 4300 + 1000);
  void channel.control("r1", { action: "loop", loop: false });
  await vi.advanceTimersByTimeAsync(200);
  const left = { ...looping, version: 2, loop: false, anchorPos: 2.5, anchorServerMs: Date.now() };
  await reply(0, { ok: true, record: left });
  expect(socket.bodies("seek")).toMatchObject([{ position: expect.closeTo(1.2), reanchor: true }]);
});

test("a control names the held record, and a seek gets an id", () => {
  const { socket, channel } = setUp(testRecord({ version: 7 }));
  void channel.control("r1", { action: "seek", position: 12, fileFrame: Number.NaN, epoch: 1 });
  const basis = { v: 1, roomId: "r1", epoch: 3, assetId: "clip", baseVersion: 7 };
  expect(socket.bodies()).toStrictEqual([
    { ...basis, action: "seek", position: 12, seekId: expect.any(String) },
  ]);
});

test("a control for a room without a record syncs first, and is not sent when none comes", async () => {
  const { socket, channel, reply } = setUp(null);
  const result = channel.control("r1", { action: "play" });
  await reply(0, { ok: false, reason: "no_record" });
  expect(await result).toEqual({ sent: false });
  expect(socket.bodies().map(({ action }) => action)).toEqual(["sync"]);
});

test.each<[string, PlaybackRecordReply | "lost", number | null]>([
  ["a lost reply", "lost", 5000],
  ["a mismatch", { ok: false, reason: "epoch_mismatch" }, 0],
  ["a mismatch that carries the record", { ok: false, reason: "epoch_mismatch", record: testRecord() }, null],
  ["a rate limit", { ok: false, reason: "rate_limited" }, 1100],
  ["a refusal", { ok: false, reason: "forbidden" }, null],
])("the resync after %s", async (_name, answer, afterMs) => {
  const { socket, channel, reply } = setUp();
  void channel.control("r1", { action: "pause" });
  if (answer !== "lost") await reply(0, answer);
  if (afterMs) {
    await vi.advanceTimersByTimeAsync(afterMs - 1);
    expect(socket.bodies("sync")).toHaveLength(0);
  }
  await vi.advanceTimersByTimeAsync(afterMs === null ? 10_000 : 1);
  expect(socket.bodies("sync")).toHaveLength(afterMs === null ? 0 : 1);
});

test("a reply that the service words differently is reported", async () => {
  const { channel, reply } = setUp();
  void channel.control("r1", { action: "pause" });
  await reply(0, { accepted: true } as unknown as PlaybackRecordReply);
  expect(console.warn).toHaveBeenCalledWith(expect.stringContaining("broken reply to a playback command"));
});

test("only watched rooms are resynced after a reconnect", async () => {
  const { socket, channel } = setUp();
  const unwatch = channel.watch("r1");
  channel.watch("r1");
  unwatch();
  unwatch();
  channel.watch("r2")();
  testSocket().open("b");
  await vi.advanceTimersByTimeAsync(500);
  expect(socket.bodies("sync").map(({ roomId }) => roomId)).toEqual(["r1", "r2", "r1"]);
});

test("of the switches that wait behind a running one, only the last is sent", async () => {
  const { socket, channel, reply } = setUp();
  const [, second] = ["a", "b", "c"].map((assetId) => channel.control("r1", { action: "switch", assetId }));
  expect(await second).toEqual({ sent: false, superseded: true });
  expect(socket.sent).toHaveLength(1);
  await reply(0, { ok: true });
  expect(socket.bodies().map(({ assetId }) => assetId)).toEqual(["a", "c"]);
});

test.each<[string, { afterMs?: number; step?: "forward"; next?: Partial<PlaybackRecord> }, boolean]>([
  ["is repeated in an epoch that began without it", {}, true],
  ["is dropped when it was applied over a second ago", { afterMs: 1001 }, false],
  ["is dropped when the new epoch plays already", { next: { state: "playing" } }, false],
  ["is dropped after a frame step", { step: "forward" }, false],
])("a play %s", async (_name, { afterMs = 0, step, next }, isCarried) => {
  const { socket, channel, push, reply } = setUp();
  void channel.control("r1", { action: "play" });
  await reply(0, { ok: true });
  if (step) void channel.control("r1", { action: "pause", step });
  await vi.advanceTimersByTimeAsync(afterMs);
  push({ epoch: 4, ...next });
  expect(socket.bodies("play").map(({ epoch }) => epoch)).toEqual(isCarried ? [3, 4] : [3]);
});

test("a play is not carried over what somebody has done in the new epoch", async () => {
  const { socket, channel, push, reply } = setUp();
  void channel.control("r1", { action: "play" });
  push({ epoch: 4 });
  await reply(0, {
    ok: false,
    reason: "epoch_mismatch",
    record: testRecord({ epoch: 4, version: 2, anchorServerMs: 9 }),
  });
  expect(socket.bodies("play")).toHaveLength(1);
});

test("a command that waits for the connection is withdrawn when its time is up", async () => {
  const { socket, channel } = setUp();
  const sendBuffer: { data: unknown[] }[] = [];
  Object.assign(socket, {
    sendBuffer,
    emit: (...data: unknown[]) => void sendBuffer.push({ data: data.slice(0, 2) }),
  });
  void channel.control("r1", { action: "pause" });
  await vi.advanceTimersByTimeAsync(4_000);
  expect(sendBuffer).toMatchObject([{ data: ["playback-command", { action: "pause" }] }]);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(sendBuffer).toMatchObject([{ data: ["playback-command", { action: "sync" }] }]);
});

test("a progressive report is retried five times, and waits for the socket when that is down", async () => {
  const { socket, channel } = setUp();
  void channel.progressive("r1", { assetPos: 20, localPos: 20 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(socket.bodies("progressive")).toHaveLength(6);

  socket.connected = false;
  void channel.progressive("r1", { assetPos: 30, localPos: 30 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(socket.bodies("progressive")).toHaveLength(7);
  socket.connected = true;
  testSocket().open("b");
  await vi.advanceTimersByTimeAsync(1000);
  expect(socket.bodies("progressive").slice(7)).toMatchObject([{ position: 30, localPos: 30 }]);
});

test("a progressive report names the seek near it, else the current one", () => {
  const { socket, channel, push } = setUp();
  push({ version: 2, anchorPos: 20, seekId: "theirs" });
  void channel.control("r1", { action: "seek", position: 30, seekId: "first" });
  void channel.control("r1", { action: "seek", position: 40, seekId: "second" });
  push({ version: 3, anchorPos: 30, seekId: "first" });
  for (const assetPos of [21.5, 30, 55]) void channel.progressive("r1", { assetPos, localPos: 0 });
  expect(socket.bodies("progressive").map(({ seekId }) => seekId)).toEqual(["theirs", "first", "second"]);
});

test.each([
  ["is repeated once the record shows its seek", "mine", 2],
  ["is given up when another seek wins", "theirs", 1],
])("a report that overtook its seek %s", async (_name, seekId, count) => {
  const { socket, channel, push, reply } = setUp();
  void channel.control("r1", { action: "seek", position: 30, seekId: "mine" });
  void channel.progressive("r1", { assetPos: 30, localPos: 30 });
  await reply(1, { ok: false, reason: "stale_seek", record: testRecord() });
  push({ version: 2, anchorPos: 30, seekId });
  await vi.advanceTimersByTimeAsync(0);
  expect(socket.bodies("progressive")).toHaveLength(count);
});
