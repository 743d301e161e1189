// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { createPublisherSeat } from "../../streaming/seat/publisherSeat";
import { createTestSeat } from "../../streaming/seat/testSeat";
import { filePositions } from "../filePlayer/filePositions";
import { FileLoadError, type WebFilePlayer } from "../filePlayer/webFilePlayer";
import { createWebPublisherController, type WebPublisherDeps } from "./createWebPublisherController";
import type { JanusPublisherClient } from "./janusPublisherClient";

beforeEach(() => {
  vi.useFakeTimers();
  sharedStore.set(heldRoomAtom, null);
});
afterEach(() => void vi.useRealTimers());

function capture() {
  const track = {
    readyState: "live",
    onended: null as (() => void) | null,
    size: { width: 1280, height: 720 },
    getSettings: () => ({ ...track.size, frameRate: 30 }),
    stop() {
      track.readyState = "ended";
    },
  };
  return { track, getTracks: () => [track], getVideoTracks: () => [track], getAudioTracks: () => [] };
}

function deferred<Value>() {
  let resolve: (value: Value) => void = () => {};
  const promise = new Promise<Value>((settle) => {
    resolve = settle;
  });
  return { promise, resolve };
}

function setUp(changes: Partial<WebPublisherDeps> = {}) {
  const seats = new Set<string>();
  const captures: ReturnType<typeof capture>[] = [];
  const handlers: Record<string, (payload?: unknown) => void> = {};
  const service = { isHeard: true };
  const tellConnectionLost = vi.fn();
  const tellCaptureEnded = vi.fn();
  const failures: Error[] = [];
  let rooms = 0;
  let tokens = 0;
  const client = {
    on: (name: string, handler: () => void) => Object.assign(handlers, { [name]: handler }),
    removeAllListeners() {
      for (const name of Object.keys(handlers)) delete handlers[name];
    },
    connect: vi.fn(async () => {}),
    joinAsPublisher: async () => {},
    publishStream: vi.fn(async () => {}),
    setVideoBitrate: vi.fn(async () => {}),
    getPeerConnection: () => null,
    updateToken: vi.fn(),
    unpublish: vi.fn(async () => {}),
    disconnect: vi.fn(),
  };
  const held = createTestSeat({
    async lockSeat(): Promise<PublisherSeat> {
      // The service ends what the account has presented, and the gateway its room, before the page hears of the next one.
      seats.clear();
      handlers.hangup?.({ reason: "Close PC" });
      seats.add(String(++rooms));
      return { video_room_id: rooms, server: { wsUrl: "ws://gateway" }, meetingWithRoles: [] };
    },
    releaseSeat: async (roomId) => void seats.delete(roomId),
  });
  const seat = createPublisherSeat({
    held,
    sendWatermark() {},
    warn() {},
    showError() {},
    askToSignIn() {},
  });
  const publisher = createWebPublisherController({
    async captureScreen() {
      captures.push(capture());
      return captures.at(-1) as unknown as MediaStream;
    },
    seat,
    held,
    fetchToken: async () => `token ${++tokens}`,
    createClient: () => client as unknown as JanusPublisherClient,
    createPlayer: vi.fn(),
    announceReady() {},
    clearRoomPlayback() {},
    startReporting() {},
    hearsService: () => service.isHeard,
    tellFailure: (error) => void failures.push(error),
    tellConnectionLost,
    tellCaptureEnded,
    tellFileUnreadable() {},
    ...changes,
  });
  const controller = {
    ...publisher,
    async startScreenShare() {
      if (await publisher.prepareScreen()) await publisher.startPresenting();
    },
    startFilePresentation(file: File) {
      publisher.prepareFile(file);
      return publisher.startPresenting();
    },
  };
  const unregister = controller.registerConsumer();
  const state = () => ({
    status: controller.getSnapshot().lifecycle.status,
    error: failures.at(-1)?.message,
    seats: [...seats],
    room: sharedStore.get(publisherRoomIdAtom),
    captures: captures.filter(({ track }) => track.readyState === "live").length,
  });
  return { controller, held, client, handlers, captures, unregister, state, service, tellConnectionLost };
}

/** Until then another device can have taken the seat, and that was why the video broke off. */
const SEAT_LAPSE_MS = 10_000;

const ENDED = { status: "idle", error: undefined, seats: [], room: null, captures: 0 };
const liveIn = (room: string) => ({ ...ENDED, status: "publishing", seats: [room], room, captures: 1 });

const KEPT = { ...ENDED, status: "preview", captures: 1 };

test.each<[cause: string, notices: number, left: object, end: (world: ReturnType<typeof setUp>) => unknown]>([
  ["two stops at once", 0, ENDED, ({ controller }) => [controller.stop(), controller.stop()]],
  ["the browser's own stop button", 0, ENDED, ({ captures }) => captures[0]?.track.onended?.()],
  ["a hangup", 1, KEPT, ({ handlers }) => handlers.hangup?.({ reason: "DTLS alert" })],
  ["the end of its room", 0, ENDED, ({ handlers }) => handlers.hangup?.({ reason: "Close PC" })],
  [
    "the end of its room while the event channel is down",
    1,
    KEPT,
    ({ service, handlers }) => {
      service.isHeard = false;
      handlers.hangup?.({ reason: "Close PC" });
    },
  ],
  [
    "a lost gateway, told twice and as a failure",
    1,
    KEPT,
    ({ handlers }) => [handlers.lost?.(), handlers.lost?.(), handlers.error?.(new Error("failed"))],
  ],
])("%s: the publish and the seat end, and %i notices say so", async (_cause, notices, left, end) => {
  const world = setUp();
  await world.controller.startScreenShare();
  expect(world.state()).toEqual(liveIn("1"));
  end(world);
  await vi.advanceTimersByTimeAsync(0);
  expect(world.state()).toEqual({ ...left, seats: expect.anything() });
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  expect(world.state()).toEqual(left);
  expect(world.client.unpublish).toHaveBeenCalledOnce();
  expect(world.tellConnectionLost).toHaveBeenCalledTimes(notices);
});

test("a capture whose connection was lost starts again, and ends with the next stop", async () => {
  const { controller, handlers, state } = setUp();
  await controller.startScreenShare();
  handlers.lost?.();
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  await controller.startPresenting();
  expect(state()).toEqual(liveIn("2"));
  void controller.stop();
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  expect(state()).toEqual(ENDED);
});

test("leaves the seat to another device that has taken it, also in the same room", async () => {
  const { controller, held, state } = setUp();
  await controller.startScreenShare();
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  held.takeEnd("1", "superseded");
  await controller.stop("superseded");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(state()).toEqual({ ...ENDED, seats: ["1"] });
});

test("the bitrate follows the size of a window, as long as it is live", async () => {
  const { controller, client, captures } = setUp();
  await controller.startScreenShare();
  const grow = (width: number, height: number) => {
    Object.assign(captures[0]?.track ?? {}, { size: { width, height } });
    return vi.advanceTimersByTimeAsync(10_000);
  };
  await grow(1280, 720);
  await grow(2560, 1440);
  await controller.stop();
  await grow(640, 360);
  expect(client.setVideoBitrate.mock.calls).toEqual([[11_059_200]]);
});

test("two quick picks leave one capture", async () => {
  const { controller, state } = setUp();
  expect(await Promise.all([controller.prepareScreen(), controller.prepareScreen()])).toEqual([false, true]);
  expect(state()).toEqual({ ...ENDED, status: "preview", captures: 1 });
});

test("a cancelled pick shows no error", async () => {
  const { controller, state } = setUp({
    captureScreen: () => Promise.reject(new DOMException("", "NotAllowedError")),
  });
  await controller.startScreenShare();
  expect(state()).toEqual(ENDED);
});

test("a pick while live replaces the publish and its capture, once it has its seat", async () => {
  const { controller, state, client } = setUp();
  await controller.startScreenShare();
  expect(await controller.prepareScreen()).toBe(true);
  expect(state()).toEqual({ ...liveIn("1"), captures: 2 });
  await controller.startPresenting();
  expect(state()).toEqual(liveIn("2"));
  expect(client.disconnect).toHaveBeenCalledOnce();
});

test.each<[what: string, changes: Partial<WebPublisherDeps>, error?: string]>([
  ["a cancelled pick", { captureScreen: () => Promise.reject(new DOMException("", "NotAllowedError")) }],
  [
    "a pick that the system forbids",
    {
      captureScreen: () => Promise.reject(new DOMException("Permission denied by system", "NotAllowedError")),
    },
    "System Settings",
  ],
  [
    "a capture that the browser can't start",
    { captureScreen: () => Promise.reject(new DOMException("Error starting capture", "AbortError")) },
    "Error starting capture",
  ],
])("%s leaves what is live, and what waits, as it is", async (_what, changes, error) => {
  const captureScreen = vi
    .fn(changes.captureScreen)
    .mockResolvedValueOnce(capture() as unknown as MediaStream)
    .mockResolvedValueOnce(capture() as unknown as MediaStream);
  const { controller, state } = setUp({ captureScreen });
  await controller.startScreenShare();
  await controller.prepareScreen();
  expect(await controller.prepareScreen()).toBe(false);
  const told = error ? expect.stringContaining(error) : undefined;
  expect(state()).toEqual({ ...liveIn("1"), captures: 0, error: told });
  await controller.startPresenting();
  expect(state().room).toBe("2");
});

test("a stopped start that continues late doesn't affect the next one", async () => {
  const slow = deferred<string>();
  const { controller, client, state } = setUp({
    fetchToken: vi.fn().mockReturnValueOnce(slow.promise).mockResolvedValue("fresh"),
  });
  const first = controller.startScreenShare();
  await vi.advanceTimersByTimeAsync(0);
  await controller.stop();
  expect(state()).toEqual(ENDED);
  await controller.startScreenShare();
  slow.resolve("late");
  await first;
  expect(state()).toEqual(liveIn("2"));
  expect(client.connect).toHaveBeenCalledOnce();
});

test("a stop in the middle of the negotiation ends the start too, and takes the publish off the air first", async () => {
  const { controller, client, state } = setUp();
  // As of a peer connection that is closed meanwhile.
  client.publishStream.mockReturnValue(new Promise(() => {}));
  const unpublished = deferred<void>();
  client.unpublish.mockReturnValue(unpublished.promise);
  const isStarted = vi.fn();
  void controller.startScreenShare().then(isStarted);
  await vi.advanceTimersByTimeAsync(0);
  const stopped = controller.stop();
  await vi.advanceTimersByTimeAsync(0);
  expect(isStarted).toHaveBeenCalled();
  expect(client.disconnect).not.toHaveBeenCalled();
  unpublished.resolve();
  await stopped;
  expect(client.disconnect).toHaveBeenCalled();
  expect(state()).toEqual(ENDED);
});

test("a silent gateway doesn't keep the seat, and with it the last picture", async () => {
  const { controller, client, state } = setUp();
  await controller.startScreenShare();
  client.unpublish.mockReturnValue(new Promise(() => {}));
  void controller.stop();
  await vi.advanceTimersByTimeAsync(2_000);
  expect(state()).toEqual(ENDED);
});

test("a failed connection says why, and keeps the capture for the next press", async () => {
  const { controller, client, state } = setUp();
  client.connect.mockRejectedValue(new Error("WebSocket connection failed"));
  await controller.startScreenShare();
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  expect(state()).toEqual({
    ...ENDED,
    status: "preview",
    captures: 1,
    error: "WebSocket connection failed",
  });
});

test("a start waits for the gateway's token while the service is away", async () => {
  const fetchToken = vi.fn().mockRejectedValueOnce(testRefusal(503)).mockResolvedValue("token");
  const { controller, state } = setUp({ fetchToken });
  const started = controller.startScreenShare();
  await vi.advanceTimersByTimeAsync(1_000);
  await started;
  expect(state()).toEqual(liveIn("1"));
});

test.each<[file: string, text: string, read: () => Promise<ArrayBuffer>]>([
  ["the browser can't play", "can't be played in a browser", async () => new ArrayBuffer(1)],
  ["was moved", "couldn't be read", () => Promise.reject(new DOMException("", "NotFoundError"))],
])("a file that %s takes no seat, and the presenter is told why", async (_file, text, arrayBuffer) => {
  const player = { on() {}, load: () => Promise.reject(new FileLoadError("", true)), dispose: vi.fn() };
  const { controller, state } = setUp({ createPlayer: () => player as unknown as WebFilePlayer });
  const file = Object.assign(new File([], "master.mov"), { slice: () => ({ arrayBuffer }) as Blob });
  await controller.startFilePresentation(file);
  expect(state()).toEqual({ ...ENDED, status: "preview", error: expect.stringContaining(text) });
  expect(player.dispose).toHaveBeenCalled();
});

test("a film that was changed while it is presented ends, and one notice says so", async () => {
  const heard: Record<string, () => void> = {};
  const arrayBuffer = (): Promise<ArrayBuffer> => Promise.reject(new DOMException("", "NotReadableError"));
  const player = {
    file: Object.assign(new File([], "film.mp4"), { slice: () => ({ arrayBuffer }) as Blob }),
    on: (name: string, hear: () => void) => Object.assign(heard, { [name]: hear }),
    load: async () => {},
    buildStream: capture,
    getCurrentTime: () => 12,
    dispose() {},
  };
  const tellFileUnreadable = vi.fn();
  const createPlayer = () => player as unknown as WebFilePlayer;
  const { controller, client, state } = setUp({ createPlayer, tellFileUnreadable });
  await controller.startFilePresentation(player.file);
  expect(state()).toEqual({ ...liveIn("1"), captures: 0 });
  heard.unreadable?.();
  heard.unreadable?.();
  await vi.advanceTimersByTimeAsync(SEAT_LAPSE_MS);
  expect(state()).toEqual(ENDED);
  expect(client.unpublish).toHaveBeenCalled();
  expect(tellFileUnreadable.mock.calls).toEqual([[false]]);
  expect(filePositions.get(player.file), "the next start goes on there").toBe(12);
});

test("the next film on air loops if the one before did and it is short", async () => {
  const createPlayer = (file: File) => {
    let isLooping = file.name === "looped.mp4";
    const player = {
      file,
      on() {},
      load: async () => {},
      buildStream: capture,
      isLooping: () => isLooping,
      setLooping(next: boolean) {
        isLooping = next;
      },
      getCurrentTime: () => 0,
      getDuration: () => (file.name === "long.mp4" ? 90 : 8),
      dispose() {},
    };
    return player as unknown as WebFilePlayer;
  };
  const { controller } = setUp({ createPlayer });
  const loops: unknown[] = [];
  for (const name of ["plain.mp4", "next.mp4", "looped.mp4", "shot.mp4", "long.mp4"]) {
    await controller.startFilePresentation(new File([], name));
    const { file, isLooping } = controller.getFilePlayer() ?? {};
    loops.push([file?.name, isLooping?.()]);
  }
  expect(loops).toEqual([
    ["plain.mp4", false],
    ["next.mp4", false],
    ["looped.mp4", true],
    ["shot.mp4", true],
    ["long.mp4", false],
  ]);
});

test("the token is renewed while publishing, and no longer", async () => {
  const { controller, client } = setUp();
  await controller.startScreenShare();
  await vi.advanceTimersByTimeAsync(300_000);
  await controller.stop();
  await vi.advanceTimersByTimeAsync(300_000);
  expect(client.updateToken.mock.calls).toEqual([["token 2"]]);
});

test("after an unmount the page no longer counts as presenting", async () => {
  const { controller, unregister, state } = setUp();
  await controller.startScreenShare();
  unregister();
  await controller.startScreenShare();
  expect(state()).toEqual({ ...ENDED, seats: ["1"] });
});
