// @vitest-environment jsdom
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import type { EngineSourceVideo } from "../../../src/shared/streamingStatus";
import { authApi } from "../../api/authApi";
import { damApi } from "../../api/damApi";
import { gaConfigApi } from "../../api/gaConfigApi";
import { meetingApi, type PublisherSeat, type PublisherSeatLock } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { protectionSyncedAtom } from "../../policy/securityState";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { screenshareCaptureAtom } from "../../publishing/whip/screenshareState";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { selectDamFile } from "../../sources/files/damFileSelection";
import { removeBrowserFile, selectBrowserFile } from "../../sources/presenting/browserFiles";
import { setDetachedCapture } from "../../sources/presenting/detachedPipeline";
import { cancelCapture, presentInstead, togglePresenting } from "../../sources/presenting/presenting";
import { presentScene } from "../../sources/presenting/presentScene";
import { launchBufferedShare } from "../../sources/screenshare/launchScreenshare";
import { toggleAppShare } from "../../sources/screenshare/toggleAppShare";
import { browserFileList, localFileListAtom } from "../../stores/browserFileList";
import { ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import { isPresentingAtom, presentationAtom } from "../../stores/presentation";
import type { PipelineName } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { streaming } from "../../streaming/streaming";
import { dialogs } from "../../ui/dialogs";
import { pickScreenshare } from "../screenshare/pickScreenshare";

/*
 * Each way of starting something, against each thing that can be live: what is live ends when the next one has its seat,
 * and never for one that is refused. `docs/architecture.md` says so for everybody.
 */

// Other tests run in threads of the same process, and would hear this page.
vi.hoisted(() => void vi.stubGlobal("BroadcastChannel", undefined));

const world = vi.hoisted(() => ({
  /** What is sent, by whom: all that viewers could see. */
  sent: new Set<string>(),
  /** What the account's seat was given to since the last look, in turn; "nothing" after a release. */
  seats: [] as string[],
  outcome: "works" as "works" | "refused" | "cancelled" | "no seat",
  rooms: 0,
  captures: 0,
  /** How long the service takes to grant a seat, and then the connection to be there. */
  lockMs: 0,
  connectMs: 0,
}));

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.mock("../../webrtc/iceServers", () => ({ publishIceServers: async () => [] }));
vi.mock("../../api/playbackAuth", () => ({
  ensurePlaybackCookie: async () => {},
  setActivePlaybackScope() {},
}));
vi.mock("../../publishing/realTime/janusPublisherClient", () => ({
  JanusPublisherClient: class {
    on() {}
    removeAllListeners() {}
    async connect() {
      await new Promise((resolve) => setTimeout(resolve, world.connectMs));
    }
    async joinAsPublisher() {}
    async publishStream() {
      world.sent.add("browser");
    }
    getPeerConnection = () => null;
    async unpublish() {}
    disconnect = () => void world.sent.delete("browser");
  },
}));
vi.mock("../../publishing/filePlayer/webFilePlayer", () => ({
  FileLoadError: class extends Error {},
  WebFilePlayer: class {
    constructor(readonly file: File) {}
    on() {}
    async load() {
      if (this.file.name === "master.mov") throw new Error("This browser can't play it");
    }
    buildStream = () => createCapture();
    isLooping = () => false;
    dispose() {}
  },
}));
vi.mock("../../publishing/whip/whipConnection", () => ({
  async openWhipConnection({ signal }: { signal: AbortSignal }) {
    await new Promise((resolve) => setTimeout(resolve, world.connectMs));
    signal.throwIfAborted();
    const share = `screenshare ${++world.captures}`;
    world.sent.add(share);
    signal.addEventListener("abort", () => world.sent.delete(share));
    return {};
  },
}));

function createCapture(): MediaStream {
  const track = Object.assign(new EventTarget(), {
    readyState: "live",
    getSettings: () => ({}),
    stop() {
      track.readyState = "ended";
    },
  });
  const capture = { getTracks: () => [track], getVideoTracks: () => [track], getAudioTracks: () => [] };
  return capture as unknown as MediaStream;
}

async function captureDisplay(): Promise<MediaStream> {
  if (world.outcome === "refused") throw new DOMException("Permission denied by system", "NotAllowedError");
  if (world.outcome === "cancelled") throw new DOMException("Permission denied", "NotAllowedError");
  return createCapture();
}

async function lockSeat(request: Partial<PublisherSeatLock>): Promise<PublisherSeat> {
  await new Promise((resolve) => setTimeout(resolve, world.lockMs));
  if (world.outcome === "cancelled") throw testRefusal(409, { code: "CROSS_WORKSPACE_STREAM_ACTIVE" });
  if (world.outcome === "no seat") throw testRefusal(403, { code: "not_org_member" });
  const { streamType = "webrtc", damOptions, mirisOptions } = request;
  world.seats.push([streamType, damOptions?.assetId ?? mirisOptions?.assetId].filter(Boolean).join(" "));
  // The service ends what the account has presented, and says so before it responds.
  const former = ownSeat.record()?.roomId;
  if (former) ownSeat.takeEnd(former, "superseded");
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, null);
  world.sent.delete("detached");
  return {
    video_room_id: ++world.rooms,
    stream_id: `s${world.rooms}`,
    server: { wsUrl: "ws://gateway/here/127.0.0.1" },
    meetingWithRoles: [],
  };
}

let video: EngineSourceVideo = { type: "none" };
function report() {
  const janus = world.sent.has("engine") ? "publishing" : "disconnected";
  streaming.takeStatus({ source: { video }, publishers: { janus } });
  return { success: true } as const;
}
const show = (next: EngineSourceVideo) => {
  video = next;
  return report();
};
const engine = {
  getStatus: async () => ({
    source: { video },
    publishers: { janus: world.sent.has("engine") ? "publishing" : "disconnected" },
  }),
  clearSource: async () => show({ type: "none" }),
  setAudioEnabled: async () => ({ success: true }),
  selectWindowSource: async (windowId: number) =>
    world.outcome === "refused" ? { success: false } : show({ type: "window", windowId }),
  selectFileSource: async (filePath: string) =>
    world.outcome === "refused"
      ? { success: false }
      : show({ type: "file", filePath, playback: { currentTime: 0 } }),
  pausePlayback: async () => ({ success: true }),
  seekTo: async () => ({ success: true }),
  async startJanusPublishing() {
    world.sent.add("engine");
    return report();
  },
  async stopJanusPublishing() {
    world.sent.delete("engine");
    return report();
  },
};

let picks = 0;
interface Way {
  name: string;
  pipeline: PipelineName;
  press: () => unknown;
  /** Of what it sends itself. */
  media?: string;
}
const id = () => `${++picks}`;
const sceneId = () => (world.outcome === "refused" ? " " : id());

const STORED: Way = {
  name: "a stored film",
  pipeline: "buffered",
  press: () => selectDamFile("local", { id: id(), name: "film.mp4" }),
};
const SHARE = { name: "a screen through the buffer", pipeline: "screenshare", media: "screenshare" } as const;

const IN_THE_CONSOLE: readonly Way[] = [
  {
    name: "a window",
    pipeline: "engine",
    press: () => streaming.selectSource({ type: "window", windowId: Number(id()) }),
    media: "engine",
  },
  {
    name: "a film in real time",
    pipeline: "engine",
    press: () => streaming.selectSource({ type: "file", filePath: `/${id()}.mp4` }),
    media: "engine",
  },
  { ...SHARE, press: pickScreenshare },
  STORED,
  {
    name: "a 3D scene",
    pipeline: "scene",
    press: () => streaming.selectSource({ type: "miris", mirisAssetUuid: sceneId() }),
  },
];

/** The window that captures for a meeting client takes the seat by itself. */
async function pickInWindow(): Promise<void> {
  const isReplacing = sharedStore.get(isPresentingAtom);
  setDetachedCapture({ label: "Window" });
  streaming.releaseOthers("detached");
  const started = isReplacing ? presentInstead("detached") : togglePresenting({ position: 0 });
  await vi.advanceTimersByTimeAsync(100);
  if (world.outcome === "works") {
    await lockSeat({ streamType: StreamMode.BufferedScreenshare });
    ownSeat.takeClaim();
    sharedStore.set(ownBufferedScreenshareRoomIdAtom, String(world.rooms));
    world.sent.add("detached");
  } else if (world.outcome !== "refused") setDetachedCapture(null);
  return started as Promise<void>;
}

const IN_A_MEETING: readonly Way[] = [
  { name: "a tab in real time", pipeline: "browser", press: toggleAppShare, media: "browser" },
  {
    name: "a film in real time",
    pipeline: "browser",
    press() {
      const name = world.outcome === "refused" ? "master.mov" : `${id()}.mp4`;
      const [entry] = browserFileList.addFiles([new File([], name)]);
      selectBrowserFile(entry?.id ?? "");
    },
    media: "browser",
  },
  { ...SHARE, press: () => launchBufferedShare({ x: 0, y: 0 }) },
  { name: "the capture window", pipeline: "detached", press: pickInWindow, media: "detached" },
  STORED,
  {
    name: "a 3D scene",
    pipeline: "scene",
    press: () => presentScene({ id: sceneId() }, () => streaming.startStreaming({ pipeline: "scene" })),
  },
];

const onAir = () => {
  const presentation = sharedStore.get(presentationAtom);
  return {
    ...(presentation.phase === "idle"
      ? presentation
      : { phase: presentation.phase, pipeline: presentation.pipeline }),
    sent: [...world.sent].map((one) => one.split(" ")[0]),
  };
};
const liveWith = ({ pipeline, media }: Way) => ({ phase: "live", pipeline, sent: media ? [media] : [] });

async function press(way: Way, outcome: typeof world.outcome): Promise<void> {
  world.outcome = outcome;
  world.seats.length = 0;
  void way.press();
  // The window has 20 s to answer.
  await vi.advanceTimersByTimeAsync(25_000);
  world.outcome = "works";
}

beforeEach(async () => {
  webPublisherController.setHost({ getForensicWatermarkingEnabled: () => false });
  vi.useFakeTimers();
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
  Object.defineProperty(navigator, "mediaDevices", {
    value: { getDisplayMedia: captureDisplay },
    configurable: true,
  });
  vi.spyOn(meetingApi, "lockPublisherSeat").mockImplementation(lockSeat);
  vi.spyOn(meetingApi, "releasePublisherSeat").mockImplementation(
    async () => void world.seats.push("nothing"),
  );
  vi.spyOn(authApi, "getJanusToken").mockResolvedValue({ token: "t" } as never);
  vi.spyOn(gaConfigApi, "getGaConfig").mockResolvedValue({ gaAnycastIp: null } as never);
  vi.spyOn(damApi, "presentCheck").mockImplementation(async () => ({ allowed: world.outcome !== "refused" }));
  vi.spyOn(dialogs, "open").mockImplementation(((_kind: string, config: { onCancel?: () => void }) => {
    setTimeout(() => config.onCancel?.());
    return () => {};
  }) as never);
  sharedStore.set(protectionSyncedAtom, true);
  connectWebSocket("iris");
  testSocket().open("a");
});

afterEach(async () => {
  Object.assign(world, { outcome: "works", lockMs: 0, connectMs: 0 });
  setDetachedCapture(null);
  void streaming.resetStreaming();
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, null);
  world.sent.clear();
  await vi.advanceTimersByTimeAsync(60_000);
  browserFileList.clear();
  delete window.desktopAPI;
  vi.useRealTimers();
});

describe.each([
  {
    place: "in the console",
    ways: IN_THE_CONSOLE,
    bridge: { streaming: engine, getDesktopStartUrl: async () => null },
  },
  { place: "in a meeting's page", ways: IN_A_MEETING, bridge: undefined },
])("$place", ({ ways, bridge }) => {
  const cells = ways.flatMap((live) =>
    ways.map((next) => ({ live, next, is: live.name, picked: next.name })),
  );

  it.each(cells)("$picked takes the place of $is, and nothing else does", async ({ live, next }) => {
    window.desktopAPI = bridge as unknown as DesktopApi | undefined;
    const endUse = webPublisherController.registerConsumer();
    await press(live, "works");
    if (!sharedStore.get(isPresentingAtom)) togglePresenting({ position: 0 });
    if (!sharedStore.get(isPresentingAtom)) void streaming.toggleStreaming();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(onAir(), "it is live").toEqual(liveWith(live));

    for (const outcome of ["refused", "cancelled", "no seat"] as const) {
      await press(next, outcome);
      expect([outcome, onAir(), world.seats]).toEqual([outcome, liveWith(live), []]);
    }
    await press(next, "works");
    expect(onAir()).toEqual(liveWith(next));
    expect(world.seats, "viewers had something all the time").not.toContain("nothing");
    endUse();
    expect(sharedStore.get(screenshareCaptureAtom) === null).toBe(next.pipeline !== "screenshare");
  });
});

describe("in a meeting's page, while the next one is on its way", () => {
  const [tab, film, share] = IN_A_MEETING as [Way, Way, Way];
  const pairs = [
    [STORED, tab],
    [film, film],
    [share, film],
    [film, share],
    [share, share],
  ] as const;
  /** `ends`: the service has ended the former one for the seat. */
  const moments = [
    { moment: "waits for a seat that is refused", afterMs: 500, outcome: "no seat", ends: false },
    { moment: "waits for its seat", afterMs: 500, outcome: "works", ends: true },
    { moment: "has its seat and connects", afterMs: 1_500, outcome: "works", ends: true },
  ] as const;
  const cells = pairs.flatMap(([live, next]) =>
    moments.map((moment) => ({ ...moment, live, next, is: live.name, picked: next.name })),
  );

  async function pickBeside({ live, next, afterMs, outcome }: (typeof cells)[number]): Promise<void> {
    onTestFinished(webPublisherController.registerConsumer());
    await press(live, "works");
    if (!sharedStore.get(isPresentingAtom)) togglePresenting({ position: 0 });
    await vi.advanceTimersByTimeAsync(15_000);
    expect(onAir(), "it is live").toEqual(liveWith(live));
    Object.assign(world, { lockMs: 1_000, connectMs: 1_000 });
    void next.press();
    await vi.advanceTimersByTimeAsync(afterMs);
    world.outcome = outcome;
  }

  it.each(cells)("beside $is, $picked that $moment can be taken back", async (cell) => {
    await pickBeside(cell);
    const { selectedId } = sharedStore.get(localFileListAtom);
    if (selectedId) removeBrowserFile(selectedId);
    else cancelCapture(cell.next.pipeline);
    await vi.advanceTimersByTimeAsync(15_000);
    expect(onAir()).toEqual(cell.ends ? { phase: "idle", sent: [] } : liveWith(cell.live));
  });

  it.each(cells)("Stop ends $is, and $picked that $moment", async (cell) => {
    await pickBeside(cell);
    void streaming.toggleStreaming();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(onAir()).toEqual({ phase: "idle", sent: [] });
  });
});
