// @vitest-environment jsdom
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { BLOCKED_VIDEO_TEXT } from "../../src/shared/streamingStatus";
import type { PublisherSeat } from "../api/meetingApi";
import { testRefusal } from "../api/testRefusal";
import type { FeatureDefaults } from "../api/workspacesApi";
import { applyFeatureDefaults, forensicActiveAtom } from "../policy/securityState";
import { heldRoomAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { createPublisherSeat } from "../streaming/seat/publisherSeat";
import { createTestSeat, type TestSeatOptions } from "../streaming/seat/testSeat";
import { filePositions } from "./filePlayer/filePositions";
import { FileLoadError, type WebFilePlayer } from "./filePlayer/webFilePlayer";
import { createWebPublisherController, type WebPublisherDeps } from "./realTime/createWebPublisherController";
import type { JanusPublisherClient } from "./realTime/janusPublisherClient";
import { isAbort } from "./screenPicker";
import { createScreensharePublisher } from "./whip/createScreensharePublisher";
import { ownShareAtom } from "./whip/screenshareState";
import type { WhipConnection } from "./whip/whipConnection";

beforeEach(() => {
  vi.useFakeTimers();
  sharedStore.set(heldRoomAtom, null);
});
afterEach(() => {
  applyFeatureDefaults({});
  vi.useRealTimers();
});

/** Until then another device can have taken the seat, and that was why the video broke off. */
const SEAT_LAPSE_MS = 10_000;

function createCapture() {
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

function deferred<Value = void>() {
  let resolve: (value: Value) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const promise = new Promise<Value>((onValue, onError) => {
    resolve = onValue;
    reject = onError;
  });
  return { promise, resolve, reject };
}

type Changes = Partial<Omit<WebPublisherDeps, "held" | "startReporting"> & TestSeatOptions>;

/** A page that captures, a service with one seat, and what carries the video there. */
function openPage({ lockSeat, releaseSeat, ...changes }: Changes) {
  const log: string[] = [];
  const seats = new Set<string>();
  const captures: ReturnType<typeof createCapture>[] = [];
  const connection = { open: vi.fn(async () => {}), break: () => {} };
  let rooms = 0;
  const held = createTestSeat({
    async lockSeat(request, signal) {
      rooms += 1;
      log.push(`lock ${rooms}`);
      const answer = await lockSeat?.(request, signal);
      // The service ends what the account has presented before the page hears of the next one.
      seats.clear();
      connection.break();
      seats.add(String(rooms));
      return {
        video_room_id: rooms,
        stream_id: `stream ${rooms}`,
        server: { wsUrl: "ws://gateway/janus/here/127.0.0.1" },
        drm_effective: request.drmEnabled,
        ...answer,
      } as PublisherSeat;
    },
    async releaseSeat(roomId) {
      log.push(`release ${roomId}`);
      await releaseSeat?.(roomId);
      seats.delete(roomId);
    },
  });
  const tell = (title: string) => void log.push(title);
  const deps = {
    seat: createPublisherSeat({
      held,
      sendWatermark() {},
      warn: tell,
      showError: tell,
      tellSeatKept: () => tell("seat kept"),
      askToSignIn() {},
    }),
    held,
    async captureScreen() {
      captures.push(createCapture());
      return captures.at(-1) as unknown as MediaStream;
    },
    announceReady: () => tell("live"),
    startReporting() {},
    tellConnectionLost: () => tell("connection lost"),
    tellCaptureEnded: () => tell("capture ended"),
    ...changes,
  };
  const state = () => ({
    seats: [...seats],
    room: sharedStore.get(heldRoomAtom)?.roomId ?? null,
    captures: captures.filter(({ track }) => track.readyState === "live").length,
  });
  return { log, held, captures, connection, deps, state };
}

function openGateway(changes: Changes = {}) {
  const { deps, connection, state, ...page } = openPage(changes);
  const handlers: Record<string, (payload?: unknown) => void> = {};
  const client = {
    on: (name: string, handler: () => void) => Object.assign(handlers, { [name]: handler }),
    removeAllListeners() {
      for (const name of Object.keys(handlers)) delete handlers[name];
    },
    connect: connection.open,
    joinAsPublisher: async () => {},
    publishStream: vi.fn(async () => {}),
    setVideoBitrate: vi.fn(async () => {}),
    getPeerConnection: () => null,
    hasConnected: true,
    updateToken: vi.fn(),
    unpublish: vi.fn(async () => {}),
    disconnect: () => void page.log.push("close"),
  };
  connection.break = () => handlers.hangup?.({ reason: "Close PC" });
  const service = { isHeard: true };
  let tokens = 0;
  const controller = createWebPublisherController({
    fetchToken: async () => `token ${++tokens}`,
    createClient: () => client as unknown as JanusPublisherClient,
    createPlayer: vi.fn(),
    clearRoomPlayback() {},
    hearsService: () => service.isHeard,
    tellFailure() {},
    tellFileUnreadable() {},
    ...deps,
  });
  controller.setHost({ getForensicWatermarkingEnabled: () => sharedStore.get(forensicActiveAtom) });
  const unregister = controller.registerConsumer();
  return {
    ...page,
    controller,
    client,
    handlers,
    service,
    unregister,
    connection,
    pick: controller.prepareScreen,
    /** Resolves with what the presenter is told of a failure. */
    async start() {
      await controller.startPresenting();
      return controller.getSnapshot().error?.message;
    },
    stop: controller.stop,
    lose: () => handlers.lost?.(),
    state() {
      const { status } = controller.getSnapshot().lifecycle;
      const phase = {
        preview: "ready",
        publishing: "live",
        starting: status,
        stopping: status,
        idle: status,
      };
      return { phase: phase[status], ...state() };
    },
  };
}

function openMediaServer(changes: Changes = {}) {
  const { deps, connection, state, ...page } = openPage(changes);
  const publisher = createScreensharePublisher({
    fetchIceServers: async () => [],
    authorize: async () => {},
    async connect({ signal, onFailed }) {
      connection.break = onFailed;
      signal.addEventListener("abort", () => page.log.push("close"));
      await connection.open();
      return {} as WhipConnection;
    },
    ...deps,
  });
  return {
    ...page,
    publisher,
    connection,
    pick: () =>
      publisher.prepare().then(
        () => true,
        () => false,
      ),
    start: () =>
      publisher.publish().then(
        () => undefined,
        (error: Error) => (isAbort(error) ? undefined : error.message),
      ),
    stop: publisher.stop,
    lose: () => connection.break(),
    state: () => ({ phase: sharedStore.get(ownShareAtom).first?.phase ?? "idle", ...state() }),
  };
}

const later = (ms = 3_000) => vi.advanceTimersByTimeAsync(ms);

const ENDED = { phase: "idle", seats: [], room: null, captures: 0 };
const WAITING = { ...ENDED, phase: "ready", captures: 1 };
const liveIn = (room: string) => ({ phase: "live", seats: [room], room, captures: 1 });

describe.each([
  { name: "gateway", open: openGateway, silentReleaseMs: 1_500 },
  // The viewers' players hear of the end before the video breaks off.
  { name: "media server", open: openMediaServer, silentReleaseMs: 1_900 },
])("a capture through the $name", ({ open, silentReleaseMs }) => {
  async function openLive(changes?: Changes) {
    const page = open(changes);
    await page.pick();
    await page.start();
    expect(page.state()).toEqual(liveIn("1"));
    page.log.length = 0;
    return page;
  }

  test.each<[how: string, end: (page: ReturnType<typeof open>) => unknown, told: string[]]>([
    ["two stops at once", ({ stop }) => [stop(), stop()], []],
    ["the browser's own stop button", ({ captures }) => captures[0]?.track.onended?.(), ["capture ended"]],
  ])("ends with %s, and frees its seat", async (_how, end, told) => {
    const page = await openLive();
    end(page);
    await later();
    expect(page.state()).toEqual(ENDED);
    expect(page.log.toSorted()).toEqual([...told, "close", "release 1"]);
  });

  test("ends once the next one has its seat", async () => {
    const { pick, start, state, captures, log } = await openLive();
    expect(await pick()).toBe(true);
    expect(state()).toEqual({ ...liveIn("1"), captures: 2 });
    await start();
    expect(state()).toEqual(liveIn("2"));
    expect(captures[1]?.track.readyState).toBe("live");
    expect(log).toEqual(["lock 2", "close", "live"]);
  });

  test("goes on when the next one gets no seat", async () => {
    const lockSeat = vi.fn().mockResolvedValueOnce({}).mockRejectedValue(new Error("refused"));
    const { pick, start, state, captures } = await openLive({ lockSeat });
    await pick();
    expect(await start()).toContain("Failed to start");
    expect(state()).toEqual(liveIn("1"));
    expect(captures[0]?.track.readyState).toBe("live");
  });

  test("that ends while the next one waits for its seat doesn't take that one along", async () => {
    const slow = deferred<PublisherSeat>();
    const lockSeat = vi.fn().mockResolvedValueOnce({}).mockReturnValue(slow.promise);
    const { pick, start, state, captures, log } = await openLive({ lockSeat });
    await pick();
    const started = start();
    await later(0);
    captures[0]?.track.stop();
    captures[0]?.track.onended?.();
    slow.resolve({} as PublisherSeat);
    await started;
    expect(state()).toEqual(liveIn("2"));
    expect(log).not.toContain("capture ended");
  });

  test("starts again after its connection was lost, and ends with the next stop", async () => {
    const { start, stop, lose, state, log } = await openLive();
    lose();
    await later(SEAT_LAPSE_MS);
    expect(state()).toEqual(WAITING);
    expect(log.filter((entry) => entry === "connection lost")).toHaveLength(1);
    await start();
    expect(state()).toEqual(liveIn("2"));
    void stop();
    await later();
    expect(state()).toEqual(ENDED);
  });

  test("leaves the seat to another device that has taken it, also in the same room", async () => {
    const { held, stop, state } = await openLive();
    await later(SEAT_LAPSE_MS);
    held.takeEnd("1", "superseded");
    void stop("superseded");
    await later(60_000);
    expect(state()).toEqual({ ...ENDED, seats: ["1"] });
  });

  test("does not wait for a release that hangs", async () => {
    const { stop, state } = await openLive({ releaseSeat: () => new Promise(() => {}) });
    void stop();
    await later(silentReleaseMs - 1);
    expect(state().phase).toBe("stopping");
    await later(1);
    expect(state()).toEqual({ ...ENDED, seats: ["1"] });
  });

  test("tells once that its seat may still be taken, and ends all the same", async () => {
    const { stop, state, log } = await openLive({ releaseSeat: () => Promise.reject(new Error("refused")) });
    void Promise.all([stop(), stop()]);
    await later();
    void stop();
    await later();
    expect(state()).toMatchObject({ phase: "idle", captures: 0 });
    expect(log.filter((entry) => entry === "seat kept")).toHaveLength(1);
  });

  test.each<[what: string, overtake: (page: ReturnType<typeof open>) => Promise<unknown>]>([
    ["a newer pick", ({ pick }) => pick()],
    ["a stop", ({ stop }) => stop()],
  ])("is dropped if %s came before the picker's answer", async (_what, overtake) => {
    const slow = deferred<MediaStream>();
    const captureScreen = vi.fn(() => new Promise<MediaStream>(() => {})).mockReturnValueOnce(slow.promise);
    const page = open({ captureScreen });
    const picked = page.pick();
    void overtake(page);
    const capture = createCapture();
    slow.resolve(capture as unknown as MediaStream);
    expect(await picked).toBe(false);
    expect(capture.track.readyState).toBe("ended");
    expect(page.state()).toEqual(ENDED);
  });

  test("takes one seat, however often it is told to start", async () => {
    const { pick, start, state, log } = open();
    await pick();
    await Promise.all([start(), start()]);
    expect(state()).toEqual(liveIn("1"));
    expect(log).toEqual(["lock 1", "live"]);
  });

  test("takes no seat when it is stopped before its turn", async () => {
    const { pick, start, stop, state, log } = open();
    await pick();
    const started = start();
    await stop();
    expect(await started).toBeUndefined();
    expect(state()).toEqual(ENDED);
    expect(log).toEqual([]);
  });

  test("frees a seat that is granted after the stop, and the next one takes none before", async () => {
    const slow = deferred<PublisherSeat>();
    const lockSeat = vi.fn().mockReturnValueOnce(slow.promise).mockResolvedValue({});
    const { pick, start, stop, state, log } = open({ lockSeat });
    await pick();
    const stopped = start();
    await later(0);
    await stop();
    await pick();
    const started = start();
    await later();
    expect(log).toEqual(["lock 1"]);
    slow.resolve({} as PublisherSeat);
    await Promise.all([stopped, started]);
    expect(state()).toEqual(liveIn("2"));
    expect(log).toEqual(["lock 1", "release 1", "lock 2", "live"]);
  });

  test("that waits stays when the one before it gives way to a switch", async () => {
    const { pick, start, stop, state, captures } = open({ lockSeat: () => new Promise(() => {}) });
    await pick();
    void start();
    await later(0);
    await pick();
    await stop("switch");
    expect(state()).toEqual(WAITING);
    expect(captures[1]?.track.readyState).toBe("live");
    await stop();
  });

  test("that is stopped while it connects doesn't go live late, nor hold up the next one", async () => {
    const slow = deferred();
    const { pick, start, stop, state, connection, log } = open();
    connection.open.mockReturnValueOnce(slow.promise);
    await pick();
    const stopped = start();
    await later(0);
    void stop();
    await later();
    expect(await stopped).toBeUndefined();
    expect(state()).toEqual(ENDED);
    await pick();
    await start();
    slow.resolve();
    await later();
    expect(state()).toEqual(liveIn("2"));
    expect(log.filter((entry) => entry === "live")).toHaveLength(1);
  });

  test("that can't be sent frees its seat, says why, and waits for the next press", async () => {
    const { pick, start, state, connection } = open();
    connection.open.mockRejectedValueOnce(new Error("Connection refused"));
    await pick();
    expect(await start()).toBe("Connection refused");
    await later(SEAT_LAPSE_MS);
    expect(state()).toEqual(WAITING);
    await start();
    expect(state()).toEqual(liveIn("2"));
  });

  test.each(["waits", "is started"])("that can't be sent ends if another one %s by then", async (next) => {
    const slow = deferred();
    const { pick, start, state, captures, connection } = open();
    connection.open.mockReturnValueOnce(slow.promise);
    await pick();
    const failed = start();
    await later(0);
    await pick();
    const started = next === "waits" ? undefined : start();
    slow.reject(new Error("Connection refused"));
    await failed;
    await started;
    expect(state()).toMatchObject({ phase: started ? "live" : "ready", captures: 1 });
    expect(captures[1]?.track.readyState).toBe("live");
  });
});

describe("through the gateway", () => {
  test.each<
    [cause: string, notices: number, left: object, end: (page: ReturnType<typeof openGateway>) => void]
  >([
    ["a hangup", 1, WAITING, ({ handlers }) => handlers.hangup?.({ reason: "DTLS alert" })],
    ["the end of its room", 0, ENDED, ({ handlers }) => handlers.hangup?.({ reason: "Close PC" })],
    [
      "the end of its room while the event channel is down",
      1,
      WAITING,
      ({ service, handlers }) => {
        service.isHeard = false;
        handlers.hangup?.({ reason: "Close PC" });
      },
    ],
    [
      "a lost gateway, told twice and as a failure",
      1,
      WAITING,
      ({ handlers }) => {
        handlers.lost?.();
        handlers.lost?.();
        handlers.error?.(new Error("failed"));
      },
    ],
  ])("%s: the capture and the seat end, and %i notices say so", async (_cause, notices, left, end) => {
    const page = openGateway();
    await page.controller.startScreenShare();
    end(page);
    await later(SEAT_LAPSE_MS);
    expect(page.state()).toEqual(left);
    expect(page.controller.getSnapshot().error).toBeNull();
    expect(page.client.unpublish).toHaveBeenCalledOnce();
    expect(page.log.filter((entry) => entry === "connection lost")).toHaveLength(notices);
  });

  test("a network that lets no video through is named", async () => {
    const tellFailure = vi.fn();
    const { controller, client, handlers } = openGateway({ tellFailure });
    client.hasConnected = false;
    await controller.startScreenShare();
    handlers.lost?.();
    handlers.lost?.();
    expect(tellFailure).toHaveBeenCalledExactlyOnceWith(new Error(BLOCKED_VIDEO_TEXT));
  });

  test.each<[what: string, refusal: DOMException, told?: string]>([
    ["a cancelled pick", new DOMException("", "NotAllowedError")],
    [
      "a pick that the system forbids",
      new DOMException("Permission denied by system", "NotAllowedError"),
      "System Settings",
    ],
    [
      "a capture that the browser can't start",
      new DOMException("Error starting capture", "AbortError"),
      "Error starting capture",
    ],
  ])("%s leaves what is live, and what waits, as it is", async (_what, refusal, told) => {
    const captureScreen = vi
      .fn(() => Promise.reject<MediaStream>(refusal))
      .mockResolvedValueOnce(createCapture() as unknown as MediaStream)
      .mockResolvedValueOnce(createCapture() as unknown as MediaStream);
    const { controller, pick, start, state } = openGateway({ captureScreen });
    await controller.startScreenShare();
    await pick();
    expect(await pick()).toBe(false);
    expect(state()).toMatchObject({ phase: "live", room: "1" });
    const error = controller.getSnapshot().error?.message;
    expect(error).toEqual(told && expect.stringContaining(told));
    await start();
    expect(state().room).toBe("2");
  });

  test("a stop in the middle of the negotiation ends the start too, and takes the video off the air first", async () => {
    const { pick, start, stop, client, state, log } = openGateway();
    // As of a peer connection that is closed meanwhile.
    client.publishStream.mockReturnValue(new Promise(() => {}));
    const unpublished = deferred();
    client.unpublish.mockReturnValue(unpublished.promise);
    await pick();
    const started = start();
    await later(0);
    const stopped = stop();
    await started;
    expect(log).not.toContain("close");
    unpublished.resolve();
    await stopped;
    expect(log).toContain("close");
    expect(state()).toEqual(ENDED);
  });

  test("a silent gateway doesn't keep the seat, and with it the last picture", async () => {
    const { controller, client, state } = openGateway();
    await controller.startScreenShare();
    client.unpublish.mockReturnValue(new Promise(() => {}));
    void controller.stop();
    await later(2_000);
    expect(state()).toEqual(ENDED);
  });

  test("a start waits for the gateway's token while the service is away", async () => {
    const fetchToken = vi.fn().mockRejectedValueOnce(testRefusal(503)).mockResolvedValue("token");
    const { controller, state } = openGateway({ fetchToken });
    void controller.startScreenShare();
    await later();
    expect(state()).toEqual(liveIn("1"));
  });

  test("the token is renewed while it is live, and no longer", async () => {
    const { controller, client } = openGateway();
    await controller.startScreenShare();
    await later(300_000);
    await controller.stop();
    await later(300_000);
    expect(client.updateToken.mock.calls).toEqual([["token 2"]]);
  });

  test("the bitrate follows the size of a window, as long as it is live", async () => {
    const { controller, client, captures } = openGateway();
    await controller.startScreenShare();
    const grow = (width: number, height: number) => {
      Object.assign(captures[0]?.track ?? {}, { size: { width, height } });
      return later(SEAT_LAPSE_MS);
    };
    await grow(1280, 720);
    await grow(2560, 1440);
    await controller.stop();
    await grow(640, 360);
    expect(client.setVideoBitrate.mock.calls).toEqual([[11_059_200]]);
  });

  test("after an unmount the page no longer counts as presenting", async () => {
    const { controller, unregister, state } = openGateway();
    await controller.startScreenShare();
    unregister();
    await controller.startScreenShare();
    expect(state()).toEqual({ ...ENDED, seats: ["1"] });
  });
});

describe("a film through the gateway", () => {
  function createPlayer(file: File, changes: object = {}) {
    let isLooping = file.name === "looped.mp4";
    const player = {
      file,
      on() {},
      load: async () => {},
      buildStream: createCapture,
      isLooping: () => isLooping,
      setLooping(next: boolean) {
        isLooping = next;
      },
      getCurrentTime: () => 12,
      getDuration: () => (file.name === "long.mp4" ? 90 : 8),
      dispose: vi.fn(),
      ...changes,
    };
    return player as unknown as WebFilePlayer;
  }
  const fileThat = (read: () => Promise<ArrayBuffer>) =>
    Object.assign(new File([], "film.mp4"), { slice: () => ({ arrayBuffer: read }) as Blob });
  const cantBeRead = () => Promise.reject<ArrayBuffer>(new DOMException("", "NotFoundError"));

  test("says of a film whose copy has broken off that it is incomplete", async () => {
    // An mdat of 16 bytes, and no moov.
    const file = new File(["\0\0\0\x10mdat", "\0".repeat(8)], "film.mp4");
    const player = createPlayer(file, { load: () => Promise.reject(new FileLoadError("", true)) });
    const { controller } = openGateway({ createPlayer: () => player });
    await controller.startFilePresentation(file);
    expect(controller.getSnapshot().error?.message).toContain("incomplete");
  });

  test.each<[film: string, told: string, read: () => Promise<ArrayBuffer>]>([
    ["the browser can't play", "can't be played in a browser", async () => new ArrayBuffer(1)],
    ["was moved", "couldn't be read", cantBeRead],
  ])("takes no seat if the browser can't play it or it was moved: one that %s", async (_film, told, read) => {
    const file = fileThat(read);
    const player = createPlayer(file, { load: () => Promise.reject(new FileLoadError("", true)) });
    const { controller, state } = openGateway({ createPlayer: () => player });
    await controller.startFilePresentation(file);
    expect(state()).toEqual({ ...WAITING, captures: 0 });
    expect(controller.getSnapshot().error?.message).toContain(told);
    expect(player.dispose).toHaveBeenCalled();
  });

  test("on a drive that doesn't answer holds up neither a stop nor the next start", async () => {
    const load = () => new Promise<void>(() => {});
    const { controller, state } = openGateway({ createPlayer: (file) => createPlayer(file, { load }) });
    const started = controller.startFilePresentation(new File([], "film.mp4"));
    await later(0);
    await controller.stop();
    await started;
    await controller.startScreenShare();
    expect(state()).toEqual(liveIn("1"));
  });

  test("that is changed on air ends, and one notice says so", async () => {
    const heard: Record<string, () => void> = {};
    const on = (name: string, hear: () => void) => Object.assign(heard, { [name]: hear });
    const tellFileUnreadable = vi.fn();
    const file = fileThat(cantBeRead);
    const { controller, client, state } = openGateway({
      createPlayer: () => createPlayer(file, { on }),
      tellFileUnreadable,
    });
    await controller.startFilePresentation(file);
    expect(state()).toEqual({ ...liveIn("1"), captures: 0 });
    heard.unreadable?.();
    heard.unreadable?.();
    await later();
    expect(state()).toEqual(ENDED);
    expect(client.unpublish).toHaveBeenCalled();
    expect(tellFileUnreadable.mock.calls).toEqual([[false]]);
    expect(filePositions.get(file), "the next start goes on there").toBe(12);
  });

  test("loops if the one before did and it is short", async () => {
    const { controller } = openGateway({ createPlayer });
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
});

describe("through the media server", () => {
  test.each<[protection: string, defaults: FeatureDefaults, answer: Partial<PublisherSeat>]>([
    ["DRM", { drmDefault: "software" }, { drm_effective: undefined }],
    ["the watermark", { forensicWatermarkDefault: "on" }, { forensic_watermark_enabled: false }],
  ])(
    "sends nothing when %s is on and the service does not apply it",
    async (_protection, defaults, answer) => {
      sharedStore.set(currentWorkspaceSlugAtom, "harbour");
      applyFeatureDefaults(defaults);
      const { pick, start, stop, connection, log } = openMediaServer({
        lockSeat: async () => answer as PublisherSeat,
      });
      await pick();
      expect(await start()).toContain("can't be");
      expect(connection.open).not.toHaveBeenCalled();
      expect(log).toEqual(["lock 1", expect.stringContaining("can't be"), "release 1"]);
      await stop();
    },
  );

  test("drops a capture that waits when its user presents elsewhere, but not with a notice of this page", async () => {
    const { publisher, pick, start, stop, state } = openMediaServer();
    await pick();
    await start();
    void stop();
    await later();
    await pick();
    publisher.noteOwnStart("1");
    expect(state().captures).toBe(1);
    publisher.noteOwnStart("99");
    expect(state().captures).toBe(0);
  });
});
