import { EventEmitter } from "node:events";
import type Hls from "hls.js";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { changeOfCommand, resumeAtEdge } from "../../../local/service/playback/recordRules";
import { mixpanelService } from "../../analytics/service";
import { mediaPackageApi } from "../../api/mediaPackageApi";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../realtime/events/playback";
import { sharedStore } from "../../stores/sharedStore";
import { mutedAtom } from "../../stores/viewerSound";
import { waitAtGaps } from "../player/waitAtGaps";
import type { TimeRange } from "../sync/bufferedRanges";
import { DAMClient, type DAMStreamData } from "../sync/damClient";
import { recordPositionAt } from "../sync/playbackRecord";
import { PlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { damDisplayTimeAtom, damPlaybackStateAtom } from "../sync/playbackState";
import { streamViewerCountsAtom } from "../sync/streamViewerCounts";
import { ScriptedSocket, testRecord } from "../sync/testing/records";
import { SimulatedVideo } from "../sync/testing/simulatedVideo";
import { DamLiveRuntime } from "./damLiveRuntime";
import { leavePlayback } from "./leftPlayback";
import { buildHydrateSnapshot, pausedFromSnapshot } from "./reducer/applyHydrate";

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("document", new EventTarget());
  vi.stubGlobal("navigator", { userAgent: "Chrome" });
  vi.stubGlobal(
    "window",
    Object.assign(new EventTarget(), { location: new URL("http://localhost/web/meeting/m") }),
  );
  vi.spyOn(console, "debug").mockImplementation(() => {});
  vi.spyOn(mixpanelService, "track").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

interface Setup {
  record?: Partial<PlaybackRecord>;
  data?: DAMStreamData;
  isOnlyViewer?: boolean;
  /** The playlist is still growing. */
  live?: boolean;
  filmSeconds?: number;
  servedSeconds?: number;
  /** The playlist hasn't come yet. */
  isLoading?: boolean;
}

/** One viewer of a 25 fps file, a second after joining. The service's rules are the local service's. */
async function joinRoom({
  record: fields,
  data,
  live = false,
  isOnlyViewer = false,
  filmSeconds = 60,
  servedSeconds = filmSeconds,
  isLoading = false,
}: Setup = {}) {
  const socket = new ScriptedSocket();
  const channel = new PlaybackRecordChannel(() => socket);
  const room = {
    record: testRecord({
      anchorPos: 10.02,
      anchorServerMs: Date.now(),
      duration: filmSeconds,
      ...fields,
    }),
    position: () => recordPositionAt(room.record, Date.now()),
    change(change: Partial<PlaybackRecord>) {
      room.record = { ...room.record, ...change, version: room.record.version + 1 };
      channel.adopt("r1", room.record);
    },
    /** Somebody else's command. */
    run(command: Omit<PlaybackRecordCommand, "v" | "roomId">) {
      room.change(changeOfCommand(room.record, { v: 1, roomId: "r1", ...command }, Date.now()));
    },
    /** Carries out this viewer's oldest unanswered command. */
    async accept() {
      const [{ body, reply }] = socket.sent.splice(0, 1) as [ScriptedSocket["sent"][0]];
      room.run(body);
      reply({ ok: true, record: room.record });
      await wait(0);
    },
  };
  channel.adopt("r1", room.record);
  sharedStore.set(streamViewerCountsAtom, isOnlyViewer ? { r1: { active: 0, total: 0 } } : {});

  const ranges: TimeRange[] = isLoading ? [] : [[0, filmSeconds]];
  const video = Object.assign(new SimulatedVideo(), { readyState: 0, duration: filmSeconds, ranges });
  const hls = Object.assign(new EventEmitter(), { startLoad: vi.fn() });
  const client = new DAMClient({
    roomId: "r1",
    assetId: "clip.mp4",
    damType: "local",
    duration: filmSeconds,
    ...data,
  });
  const runtime = new DamLiveRuntime(video.element, client, {
    options: () => ({
      playerAssetId: () => client.getDAMStreamData().assetId,
      isSnapCoverArmed: () => false,
    }),
    hls: () => hls as unknown as Hls,
    isNativeHls: () => false,
  });
  runtime.connect(channel);
  runtime.hydrate();
  runtime.attachPlayer();
  const loadLevel = (isLive: boolean) =>
    hls.emit("hlsLevelLoaded", "", { details: { live: isLive, totalduration: servedSeconds } });
  if (data?.mode === "direct-playback") video.fire("durationchange");
  else if (!isLoading) loadLevel(live);
  await wait(1000);
  return {
    socket,
    room,
    video,
    client,
    hls,
    runtime,
    controller: runtime.controller,
    loadLevel,
  };
}

type Joined = Awaited<ReturnType<typeof joinRoom>>;
const playing = { record: { state: "playing" } } as const;
const shown = () => sharedStore.get(damPlaybackStateAtom);

describe("at rest, the element shows the record's frame", () => {
  test.each<[string, Partial<PlaybackRecord>, number]>([
    ["for a late joiner", {}, 250],
    ["in the last half second", { anchorPos: 59.7 }, 1492],
    ["at the end", { state: "ended", anchorPos: 60 }, 1499],
  ])("%s", async (_name, record, frame) => {
    const { video } = await joinRoom({ record });
    expect([video.frame, video.paused, video.ended]).toEqual([frame, true, false]);
  });

  test("after a pause that meets an open seek", async () => {
    const { room, video } = await joinRoom(playing);
    room.run({ action: "seek", position: 30 });
    room.run({ action: "pause", pauseAtFileTime: 30.22 });
    await wait(1000);
    expect(video.frame).toBe(755);
  });

  test("also when the room ends just as the last frame is due, which the screen may not show yet", async () => {
    const { room, video } = await joinRoom({ record: { state: "playing", anchorPos: 58 } });
    while (video.currentTime < 59.97) await wait(10);
    const seeks = video.seeks.length;
    room.change({ state: "ended", anchorPos: 60 });
    await wait(500);
    expect(video.seeks.slice(seeks)).toEqual([expect.closeTo(59.98, 2)]);
  });

  test("clear of the frame's boundary, when the anchor lies on it", async () => {
    const { video } = await joinRoom({ record: { anchorPos: 10 } });
    expect(video.currentTime * video.fps).toBeCloseTo(250.1);
  });

  test("after the player has reloaded elsewhere", async () => {
    const { video } = await joinRoom();
    for (const position of [3, 4, 5]) {
      video.fire("emptied");
      video.currentTime = position;
      await wait(1000);
      expect(video.frame).toBe(250);
    }
  });

  test("after a step that the service refuses", async () => {
    const { socket, video, controller } = await joinRoom();
    controller.forward(10.06);
    await wait(500);
    expect(video.frame).toBe(251);
    socket.sent[0]?.reply({ ok: false, reason: "forbidden" });
    await wait(500);
    expect(video.frame).toBe(250);
  });

  test("only once the element reaches it, when the anchor lies beyond its end", async () => {
    const { room, video } = await joinRoom();
    video.duration = 50;
    video.seeks.length = 0;
    room.run({ action: "seek", position: 55.02 });
    await wait(10_000);
    expect(video.seeks).toHaveLength(3);
    video.duration = 60;
    video.fire("durationchange");
    await wait(500);
    expect(video.frame).toBe(1375);
  });

  test("after the clock was stepped back", async () => {
    const { room, video } = await joinRoom(playing);
    vi.setSystemTime(Date.now() - 30_000);
    room.run({ action: "pause", pauseAtFileTime: 5.02 });
    await wait(500);
    expect([video.frame, video.paused]).toEqual([125, true]);
  });
});

describe("this page's controls", () => {
  test("a pause names the middle of the frame on screen", async () => {
    const { socket, video, controller } = await joinRoom(playing);
    await wait(25);
    controller.pause();
    expect(socket.bodies("pause")[0]?.pauseAtFileTime).toBeCloseTo((video.frame + 0.5) / 25);
  });

  test("a player that has given up still plays and pauses the room, where the room stands", async () => {
    const { socket, room, video, controller } = await joinRoom();
    video.unload();
    controller.play();
    await room.accept();
    await wait(5000);
    expect(shown()).toMatchObject({ isPlaying: true, controlsDisabled: false });
    controller.pause();
    expect(socket.bodies("pause")[0]?.pauseAtFileTime).toBeCloseTo(15.02, 1);
  });

  test("a player that has given up has no rest of a short film to show, once the room has ended it", async () => {
    const record = { state: "playing", anchorPos: 0 } as const;
    const { room, video } = await joinRoom({ record, filmSeconds: 4 });
    video.unload();
    await wait(2000);
    expect(shown()?.isPlaying).toBe(true);
    room.change({ state: "ended", anchorPos: 4 });
    await wait(500);
    expect(shown()?.isPlaying).toBe(false);
  });

  test("the late record of an earlier step does not take a later one back", async () => {
    const { room, video, controller } = await joinRoom();
    video.seeks.length = 0;
    for (const position of [10.05, 10.09]) controller.forward(position);
    for (let replies = 0; replies < 2; replies++) await wait(500).then(room.accept);
    expect(video.seeks).toEqual([10.06, 10.1]);
  });

  test("a record that was held back for an unanswered play is followed once that is refused", async () => {
    const { socket, room, video, controller } = await joinRoom();
    controller.play();
    room.run({ action: "seek", position: 40.02 });
    await wait(300);
    expect(video.paused).toBe(false);
    socket.sent[0]?.reply({ ok: false, reason: "forbidden" });
    await wait(200);
    expect([video.frame, video.paused]).toEqual([1000, true]);
  });

  test.each<[string, (socket: ScriptedSocket) => void]>([
    ["refused", (socket) => socket.sent[0]?.reply({ ok: false, reason: "forbidden" })],
    ["lost", () => {}],
  ])("a loop that is %s leaves the room's state on the button", async (_name, answer) => {
    const { socket, controller } = await joinRoom();
    controller.loop(true);
    expect(shown()?.isLooping).toBe(true);
    answer(socket);
    await wait(10_000);
    expect(shown()?.isLooping).toBe(false);
  });

  test("somebody else's seek that crosses a play is followed, not taken back", async () => {
    const { socket, room, video, controller } = await joinRoom();
    controller.play();
    room.run({ action: "seek", position: 40.02 });
    await wait(300);
    await room.accept();
    await wait(2000);
    expect(video.currentTime).toBeCloseTo(42.02, 0);
    expect(socket.sent).toEqual([]);
  });

  test("quick seeks reach the element twice, and a pause stops at the last", async () => {
    const { socket, video, controller } = await joinRoom(playing);
    video.seeks.length = 0;
    for (const position of [20, 30, 40]) controller.seek(position);
    controller.pause();
    await wait(1000);
    expect(video.seeks).toEqual([20.02, 40.02]);
    expect(socket.bodies("pause")).toMatchObject([{ pauseAtFileTime: 40.02 }]);
  });

  test("a buffered fragment closes a seek at its target", async () => {
    const { hls, controller } = await joinRoom();
    controller.seek(30);
    hls.emit("hlsFragBuffered", "", { frag: { start: 30, duration: 2 } });
    expect(sharedStore.get(damDisplayTimeAtom)).toBe(30.02);
  });

  test("a stall over its own jump brings the room back, once", async () => {
    const { socket, room, video, controller } = await joinRoom(playing);
    video.ranges = [[0, 20]];
    controller.seek(40);
    await room.accept();
    await wait(2000);
    video.ranges = [[0, 60]];
    await wait(600);
    expect(socket.bodies()).toMatchObject([{ reanchor: true, position: expect.closeTo(40.2, 0) }]);
    await room.accept();
    await wait(15_000);
    expect(socket.sent).toEqual([]);
    expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
  });

  test.each([
    ["misses nothing when nobody else watches", true, [43, 46]],
    ["goes to where the others are", false, [49, 58]],
  ])("whoever steers on a slow line %s", async (_rule, isOnlyViewer, positions) => {
    const { socket, room, video, controller } = await joinRoom({ ...playing, isOnlyViewer });
    controller.seek(40);
    await room.accept();
    for (const position of positions) {
      video.ranges = [[0, 20]];
      await wait(6000);
      video.ranges = [[0, 60]];
      await wait(300);
      if (socket.sent.length > 0) await room.accept();
      await wait(2700);
      expect(video.currentTime).toBeCloseTo(position, 0);
      expect(room.position()).toBeCloseTo(position, 0);
    }
  });

  test("once the player is gone, play and pause go straight to the room", async () => {
    const { socket, video, runtime, controller } = await joinRoom();
    runtime.dispose();
    controller.play();
    expect([socket.bodies("play").length, video.paused, shown()]).toEqual([1, true, null]);
  });
});

describe("following a playing room", () => {
  test.each([
    [-0.5, 13_000, 0],
    [0.5, 13_000, 0],
    [-3, 5000, 1],
  ])("%d s off is back within %d ms, with %d seeks", async (off, withinMs, seeks) => {
    const { socket, room, video } = await joinRoom(playing);
    await wait(3000);
    video.seeks.length = 0;
    video.slip(off);
    await wait(withinMs);
    expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
    expect([video.seeks.length, socket.sent.length]).toEqual([seeks, 0]);
  });

  test.each([
    ["stays at the end", false],
    ["goes round, again and again", true],
  ])("the element %s", async (_name, loop) => {
    const { room, video } = await joinRoom({ record: { state: "playing", anchorPos: 58, loop } });
    await wait(70_000);
    expect(video.paused).toBe(!loop);
    expect(video.currentTime).toBeCloseTo(room.position(), 0);
  });

  test("Play on the last frame starts the film again, for everybody", async () => {
    const record = { anchorPos: 59.98 };
    const [presser, other] = [await joinRoom({ record }), await joinRoom({ record })];
    presser.controller.play();
    await wait(100);
    const command = presser.socket.sent[0]?.body;
    await presser.room.accept();
    if (command) other.room.run(command);
    await wait(3000);
    for (const { video } of [presser, other])
      expect([video.paused, video.currentTime]).toEqual([false, expect.closeTo(3, 0)]);
  });

  test("a short film that is played again from its end is seen from its first frame", async () => {
    const { room, video } = await joinRoom({ record: { state: "ended", anchorPos: 4 }, filmSeconds: 4 });
    room.change({ state: "playing", anchorPos: 0, anchorServerMs: Date.now() - 150 });
    expect(video.currentTime).toBe(0);
  });

  test("who starts a short film late sees its end", async () => {
    const { room, video } = await joinRoom({ record: { anchorPos: 0 }, filmSeconds: 4 });
    video.ranges = [];
    room.run({ action: "play" });
    await wait(1500);
    video.ranges = [[0, 4]];
    await wait(2500);
    room.change({ state: "ended", anchorPos: 4 });
    await wait(500);
    expect(video.paused).toBe(false);
    await wait(2000);
    expect([video.frame, video.paused]).toEqual([99, true]);
  });

  test("a short film that the room has ended while it was loading is seen whole", async () => {
    const record = { state: "playing", anchorPos: 0 } as const;
    const { room, video, loadLevel } = await joinRoom({ record, filmSeconds: 3, isLoading: true });
    await wait(2000);
    room.change({ state: "ended", anchorPos: 3 });
    await wait(1000);
    loadLevel(false);
    video.ranges = [[0, 3]];
    await wait(1000);
    expect([video.currentTime, video.paused]).toEqual([expect.closeTo(1, 0), false]);
    await wait(2500);
    expect([video.frame, video.paused]).toEqual([74, true]);
  });

  test("a short film that ended long ago stays at its end", async () => {
    const record = { state: "playing", anchorPos: 0 } as const;
    const { room, video } = await joinRoom({ record, filmSeconds: 3 });
    await wait(1000);
    room.change({ state: "ended", anchorPos: 3, anchorServerMs: Date.now() - 60_000 });
    await wait(100);
    expect([video.frame, video.paused]).toEqual([74, true]);
  });

  test("who loads a short film late catches up with the room", async () => {
    const record = { state: "playing", anchorPos: 0 } as const;
    const { room, video, loadLevel } = await joinRoom({ record, filmSeconds: 12, isLoading: true });
    await wait(2000);
    loadLevel(false);
    video.ranges = [[0, 12]];
    await wait(6000);
    expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
  });

  test.each([0.8, 4])("a film of %d s that loops is seen whole, and in step", async (filmSeconds) => {
    const record = { state: "playing", anchorPos: 0, loop: true } as const;
    const { room, video } = await joinRoom({ record, filmSeconds });
    video.seeks.length = 0;
    // It falls behind at first.
    video.seekMs = 700;
    await wait(5000);
    video.seekMs = 200;
    await wait(35_000);
    expect(new Set(video.seeks)).toEqual(new Set([0]));
    while (room.position() < filmSeconds / 2) await wait(10);
    expect(video.currentTime).toBeCloseTo(room.position(), 1);
  });

  test("a loop that was paused near its end goes round once", async () => {
    const record = { state: "playing", anchorPos: 7, loop: true } as const;
    const { room, video, controller } = await joinRoom({ record, filmSeconds: 10 });
    await wait(1400);
    for (const press of [controller.pause, controller.play]) {
      press();
      await wait(60);
      await room.accept();
      await wait(100);
    }
    video.seeks.length = 0;
    await wait(2000);
    expect(video.seeks).toEqual([0]);
  });

  test("a loop never looks paused between two rounds, and a page that was hidden is back in step at once", async () => {
    const { room, video } = await joinRoom({
      record: { state: "playing", anchorPos: 0, loop: true },
      filmSeconds: 20,
    });
    const seen = new Set<boolean | undefined>();
    onTestFinished(
      sharedStore.sub(
        damPlaybackStateAtom,
        () => void seen.add(sharedStore.get(damPlaybackStateAtom)?.isPlaying),
      ),
    );
    await wait(25_000);
    expect(seen).not.toContain(false);
    video.slip(3);
    document.dispatchEvent(new Event("visibilitychange"));
    await wait(1000);
    expect(video.currentTime).toBeCloseTo(room.position(), 0);
  });

  test.each([
    ["", false],
    [", also for a presser without a picture", true],
  ])(
    "the room ends a loop where its viewers are, not where the service takes them to be%s",
    async (_who, isBlind) => {
      const record = { state: "playing", anchorPos: 0, loop: true } as const;
      const { room, runtime, video } = await joinRoom({ record, filmSeconds: 4 });
      await wait(24_000);
      if (isBlind) video.unload();
      const position = room.position();
      runtime.controller.loop(false);
      await room.accept();
      await room.accept();
      expect(room.record.anchorPos).toBeCloseTo(position, 1);
    },
  );

  test("a loop that is switched on just before the end goes round for everybody", async () => {
    const record = { state: "playing", anchorPos: 2.9 } as const;
    const { room, controller, video } = await joinRoom({ record, filmSeconds: 4 });
    controller.loop(true);
    room.change({ state: "ended", anchorPos: 4 });
    await wait(300);
    await room.accept();
    await wait(100);
    await room.accept();
    await wait(20_000);
    while (room.position() < 2) await wait(10);
    expect([room.record.state, video.currentTime]).toEqual(["playing", expect.closeTo(room.position(), 1)]);
  });

  test("a pause after that stays one", async () => {
    const record = { state: "playing", anchorPos: 2.9 } as const;
    const { room, controller, socket } = await joinRoom({ record, filmSeconds: 4 });
    controller.loop(true);
    room.change({ state: "ended", anchorPos: 4 });
    controller.pause();
    await room.accept();
    await wait(1000);
    expect(socket.bodies("play")).toEqual([]);
  });

  test("a record for another file is not followed", async () => {
    const { room, video } = await joinRoom(playing);
    room.change({ epoch: 4, assetId: "other", state: "paused", anchorPos: 0 });
    await wait(3000);
    expect(video.paused).toBe(false);
  });
});

test("a paused element that waits for data says so after a moment, without disabling the controls", async () => {
  const { room, video } = await joinRoom();
  video.ranges = [[0, 20]];
  room.run({ action: "seek", position: 40.02 });
  await wait(300);
  expect(shown()?.isBuffering).toBe(false);
  await wait(3000);
  expect(shown()).toMatchObject({ isBuffering: true, controlsDisabled: false });
  video.ranges = [[0, 60]];
  await wait(100);
  expect(shown()?.isBuffering).toBe(false);
});

test("a picture that stands still while the room plays is reported, and holds the seek bar's time", async () => {
  const { video } = await joinRoom(playing);
  video.fire("loadeddata");
  await wait(1000);
  video.ranges = [];
  await wait(500);
  const time = sharedStore.get(damDisplayTimeAtom);
  await wait(1500);
  expect([shown()?.framesStalled, sharedStore.get(damDisplayTimeAtom)]).toEqual([true, time]);
  video.ranges = [[0, 60]];
  await wait(1000);
  expect(shown()?.framesStalled).toBe(false);
});

test("a paused element that a network retry has emptied says so until it has a frame again", async () => {
  const { video } = await joinRoom();
  video.fire("emptied");
  await wait(3000);
  expect(shown()?.isBuffering).toBe(true);
  video.fire("loadeddata");
  await wait(100);
  expect(shown()?.isBuffering).toBe(false);
});

describe("a film that is still being uploaded", () => {
  test.each([
    ["seeks", false],
    ["pauses, seeks, and then presses Play,", true],
  ])(
    "whoever %s waits with the same player, and takes the room back to that place",
    async (_how, isPaused) => {
      const { socket, room, video, hls, loadLevel, controller } = await joinRoom({
        live: true,
        record: { state: "playing", sealed: false, availableUntil: 20 },
      });
      const press = async (control: () => void) => {
        control();
        await wait(50);
        await room.accept();
        await wait(1000);
      };
      video.ranges = [[0, 20]];
      if (isPaused) await press(controller.pause);
      await press(() => controller.seek(40));
      if (isPaused) await press(controller.play);
      await wait(15_000);
      expect([video.currentTime, shown()?.isBuffering]).toEqual([40.02, true]);
      Object.assign(hls, { bufferingEnabled: false, resumeBuffering() {} });
      waitAtGaps(hls as unknown as Hls, video.element);
      loadLevel(true);
      room.change({ availableUntil: 60 });
      video.ranges = [[0, 60]];
      await wait(500);
      expect(socket.bodies()).toMatchObject([{ reanchor: true, position: expect.closeTo(40.2, 0) }]);
      await room.accept();
      await wait(10_000);
      expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
    },
  );

  test("who has waited for the upload is back in step once that is well ahead", async () => {
    const record = { state: "playing", sealed: false, availableUntil: 14 } as const;
    const { room, video } = await joinRoom({ live: true, record });
    video.ranges = [[0, 14]];
    await wait(5000);
    room.change({ ...resumeAtEdge(room.record, Date.now()), availableUntil: 18 });
    await wait(2000);
    video.ranges = [[0, 60]];
    await wait(2000);
    expect(room.position() - video.currentTime).toBeCloseTo(2, 0);
    room.change({ availableUntil: 60 });
    await wait(5000);
    expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
  });

  test("in a loop, too, who has waited for the upload isn't sent on to its end", async () => {
    const record = { state: "playing", sealed: false, loop: true, availableUntil: 14 } as const;
    const { room, video } = await joinRoom({ live: true, record });
    video.ranges = [[0, 14]];
    await wait(6000);
    video.seeks.length = 0;
    room.change({ availableUntil: 18 });
    video.ranges = [[0, 18]];
    await wait(3500);
    expect(video.seeks).toEqual([]);
  });
});

test("whoever plays where the film has yet to load takes the room back in step with them", async () => {
  const { room, video, controller } = await joinRoom();
  video.ranges = [[0, 20]];
  controller.seek(40);
  await room.accept();
  await wait(100);
  controller.play();
  await wait(150);
  await room.accept();
  // Some browsers report the position this often.
  const updates = setInterval(() => video.fire("timeupdate"), 50);
  onTestFinished(() => clearInterval(updates));
  await wait(1000);
  video.ranges = [[0, 60]];
  await wait(300);
  await room.accept();
  expect(Math.abs(video.currentTime - room.position())).toBeLessThan(0.12);
});

test("a directly played file seeks without a playlist", async () => {
  const { video, controller } = await joinRoom({ data: { mode: "direct-playback" } });
  controller.seek(30);
  await wait(100);
  expect(video.frame).toBe(750);
});

const joinScreenshare = () =>
  joinRoom({
    live: true,
    data: {
      damType: "mediamtx",
      assetId: "share",
      action: "play",
      updatedAt: Date.now() - 90_000,
      duration: 0,
    },
  });

test("a screenshare is started but never positioned", async () => {
  const { video, hls } = await joinScreenshare();
  expect([video.paused, video.seeks, hls.startLoad.mock.calls]).toEqual([false, [], []]);
});

test("a screenshare plays in its next player, though the browser had stopped it in the former one", async () => {
  const { video, client } = await joinScreenshare();
  Object.assign(video, { currentTime: 8, paused: true });
  leavePlayback(client, video.element, "share");
  expect(pausedFromSnapshot(buildHydrateSnapshot(client, true, null))).toBe(false);
});

test("a screenshare that the system pauses plays on, silent until a gesture; one that is loaded anew with its sound", async () => {
  sharedStore.set(mutedAtom, false);
  const { video } = await joinScreenshare();
  video.paused = true;
  video.fire("emptied", "durationchange", "canplay");
  await wait(300);
  expect([video.paused, video.muted]).toEqual([false, false]);
  // Without the time update that by chance comes first.
  video.paused = true;
  video.fire("pause");
  await wait(300);
  expect([video.paused, video.muted, sharedStore.get(mutedAtom)]).toEqual([false, true, true]);
  window.dispatchEvent(new Event("touchend"));
  expect(sharedStore.get(mutedAtom)).toBe(false);
});

describe("a film that is paused plays on", () => {
  const hidePage = (hidden = true) => {
    Object.assign(document, { hidden });
    document.dispatchEvent(new Event("visibilitychange"));
  };
  test.each<[sound: string, cause: string, (joined: Joined) => unknown]>([
    ["silent until a gesture", "headphones that ran empty", ({ video }) => video.pause()],
    [
      "silent until a gesture",
      "headphones that ran empty, though the page is hidden",
      async ({ video }) => {
        hidePage();
        await wait(5000);
        video.pause();
      },
    ],
    [
      "silent until a gesture",
      "headphones that ran empty just before the room paused",
      async ({ room, video }) => {
        video.pause();
        room.run({ action: "pause", pauseAtFileTime: 12.02 });
        await wait(1000);
        room.run({ action: "play" });
      },
    ],
    [
      "with its sound",
      "the page being hidden",
      async ({ video }) => {
        hidePage();
        await wait(300);
        video.pause();
      },
    ],
    [
      "with its sound",
      "the page being hidden, which it hears of later",
      async ({ video }) => {
        video.pause();
        await wait(300);
        hidePage();
        expect(sharedStore.get(mutedAtom), "while nobody looks").toBe(true);
        hidePage(false);
      },
    ],
    [
      "with its sound",
      "the room",
      async ({ room }) => {
        room.run({ action: "pause", pauseAtFileTime: 12.02 });
        await wait(1000);
        room.run({ action: "play" });
      },
    ],
    [
      "with its sound",
      "a reload that the browser hasn't reported yet",
      ({ video, controller }) => {
        Object.assign(video, { paused: true, readyState: 0 });
        video.fire("emptied");
        controller.play();
      },
    ],
    [
      "with its sound",
      "its end, to start over",
      async ({ room, video }) => {
        room.run({ action: "loop", loop: true });
        room.run({ action: "seek", position: 58 });
        await wait(1500);
        video.slip(0.4);
      },
    ],
  ])("%s after %s", async (sound, _cause, pause) => {
    sharedStore.set(mutedAtom, false);
    const joined = await joinRoom(playing);
    await wait(1000);
    await pause(joined);
    await wait(1000);
    const isSilent = sound !== "with its sound";
    expect([joined.video.paused, joined.video.muted, sharedStore.get(mutedAtom)]).toEqual([
      false,
      isSilent,
      isSilent,
    ]);
    window.dispatchEvent(new Event("touchend"));
    expect(sharedStore.get(mutedAtom)).toBe(false);
  });
});

test("a file that the browser doesn't start asks for a gesture, until it plays", async () => {
  const { room, video } = await joinRoom();
  video.mayPlay = false;
  room.run({ action: "play" });
  await wait(1000);
  expect(shown()).toMatchObject({ isPlaying: true, needsGesture: true });
  video.mayPlay = true;
  await video.play();
  await wait(300);
  expect(shown()).toMatchObject({ isPlaying: true, needsGesture: false });
});

describe("a MediaPackage channel", () => {
  test("ends at its served duration, although the element is longer", async () => {
    const { video } = await joinRoom({
      record: { state: "playing", anchorPos: 49, duration: 50 },
      data: { damType: "mediapackage" },
      servedSeconds: 50,
    });
    await wait(5000);
    expect([video.paused, sharedStore.get(damDisplayTimeAtom)]).toEqual([true, 50]);
  });

  test("gets a missing duration from the service, after a failure too", async () => {
    vi.spyOn(console, "warn").mockImplementation(() => {});
    const getChannel = vi
      .spyOn(mediaPackageApi, "getChannel")
      .mockRejectedValueOnce(new Error("503"))
      .mockResolvedValue({ channelId: "clip", metadataDuration: 95 });
    const { client } = await joinRoom({ live: true, data: { damType: "mediapackage", duration: 0 } });
    await wait(20_000);
    expect([client.getDuration(), getChannel.mock.calls.length]).toEqual([95, 2]);
  });
});
