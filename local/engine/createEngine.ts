/*
 * Joins the parts of the engine behind one object of calls. A chosen source is put into the feed,
 * and the feed serves the outputs added to it: the room's publisher while streaming, and the
 * connected preview clients while the preview is on. The state lives in the closure of
 * `createEngine`; calls change it and then ask `changed` for a report, which `getStatus` builds
 * from the current values. Streaming, connection and source are independent of each other, so they
 * may be started or replaced in different orders.
 */
import type { EngineCandidate, NativeEngine } from "../../src/main/modules/native/nativeEngine";
import type { BlockedProcessState } from "../../src/shared/desktopApi";
import type { ConnectionStatus, EnginePlayback, StreamingStatus } from "../../src/shared/streamingStatus";
import {
  CAPTURE_FPS,
  type ChosenSource,
  chooseFile,
  choosePremiere,
  chooseScreen,
  chooseWindow,
  NO_SOURCE,
} from "./chosenSource";
import { keepCoveredWindows } from "./keepCoveredWindows";
import { LoopbackPreview } from "./loopbackPreview";
import { MediaFeed, type MediaOutput } from "./mediaFeed";
import { fitSize, type Size } from "./picture";
import type { PlaybackClock } from "./playbackClock";
import { Publisher, warmUpPublisher } from "./publisher";
import { type OutboundVideo, publisherStats } from "./publisherStats";
import { watchSwitches } from "./switches";

/** The playbar follows the position; four times a second looks steady and costs little. */
const PLAYING_REPORT_MS = 250;
const PUBLISHING_REPORT_MS = 1_000;
/** After a command, the real engine's status goes on reporting the former place for a moment. */
const PLAYBACK_LAG_MS = 100;
/** After the first screen, and before anybody can have picked a source and started. */
const WARM_UP_AFTER_MS = 500;
/** Encoding larger frames in software takes several cores; `ENGINE_MAX_HEIGHT` sets another limit. */
const MAX_HEIGHT = Number(process.env.ENGINE_MAX_HEIGHT) || 1080;

/** The engine's calls over real media: ffmpeg decodes and captures, WebRTC encodes and sends. */
export function createEngine(): Omit<
  Required<NativeEngine>,
  "setOnIceCandidateError" | "checkPremiereTransmitter" | "listWindows"
> {
  // Holds the settings as they were asked for. The size that is really sent is derived from them
  // by `pictureLimit` and `sentSize`.
  const output = { codec: "vp9", width: 1280, height: 720, fps: CAPTURE_FPS, bitrate: 3_000_000 };
  let isInitialized = false;
  let isStreaming = false;
  let isPreviewEnabled = true;
  let source = NO_SOURCE;
  // The playback as it was before the last command, reported in place of the clock's. It is tied
  // to its source, so it has no effect once another one is presented.
  let lagging: { playback: EnginePlayback; of: ChosenSource } | undefined;
  let connectionState = "closed";
  let lastStats: OutboundVideo | undefined;
  let stats: StreamingStatus["publisherStats"];

  // Each event has one listener, which does nothing until it is set; setting another replaces it.
  const listeners = {
    status: (_status: StreamingStatus) => {},
    blocked: (_state: BlockedProcessState) => {},
    candidate: (_candidate: EngineCandidate) => {},
    gatheringComplete: () => {},
    connectionState: (_state: string) => {},
    iceConnectionState: (_state: string) => {},
    iceGatheringState: (_state: string) => {},
    localCandidate: (_clientId: string, _json: string) => {},
  };

  const listen =
    <Name extends keyof typeof listeners>(name: Name) =>
    (callback: (typeof listeners)[Name]): void => {
      listeners[name] = callback;
    };

  const feed = new MediaFeed(pictureLimit(), output.fps);
  const previews = new Set<MediaOutput>();

  const publisher = new Publisher(
    {
      // The listener is looked up when the event comes. Passing `listeners.candidate` itself would
      // fix the empty one that stands there now.
      candidate: (candidate) => listeners.candidate(candidate),
      gatheringComplete: () => listeners.gatheringComplete(),
      connectionState: (state) => {
        connectionState = state;
        listeners.connectionState(state);
        changed();
      },
      iceConnectionState: (state) => listeners.iceConnectionState(state),
      iceGatheringState: (state) => listeners.iceGatheringState(state),
    },
    output.bitrate,
  );
  const preview = new LoopbackPreview({
    connected: (client) => {
      // Remembered even while the preview is off, so that `setPreviewEnabled` can add the clients
      // that connected meanwhile.
      previews.add(client);
      if (isPreviewEnabled) feed.add(client);
    },
    disconnected: (client) => {
      previews.delete(client);
      feed.remove(client);
    },
    candidate: (clientId, json) => listeners.localCandidate(clientId, json),
    changed,
  });
  const switches = watchSwitches(
    (state) => listeners.blocked(state),
    () => source.video.type === "premiere" && present(NO_SOURCE),
  );

  // Scales the wanted size down to the highest allowed height, never up, and rounds both sides to
  // even numbers. With a limit of 1080, 3840x2160 has the scale 0.5 and gives 1920x1080; a width
  // of 853 at scale 1 gives 854.
  function pictureLimit() {
    const scale = Math.min(1, MAX_HEIGHT / output.height);
    return {
      width: Math.round((output.width * scale) / 2) * 2,
      height: Math.round((output.height * scale) / 2) * 2,
    };
  }

  /** The source within the limit; without a source, black frames of the limit's size are sent. */
  function sentSize(): Size {
    const { width, height } = source.video;
    return width && height ? fitSize({ width, height }, feed.limit) : feed.limit;
  }

  // The order of the checks matters: without an output the last noted connection state says
  // nothing, and `isStreaming` counts as publishing only once the connection stands.
  function janusStatus(): ConnectionStatus {
    if (!isInitialized) return "uninitialized";
    if (!publisher.output) return "disconnected";
    if (connectionState === "failed") return "error";
    if (connectionState !== "connected") return "connecting";
    return isStreaming ? "publishing" : "connected";
  }

  function getStatus(): StreamingStatus {
    const { video, audio } = source;
    const playback = lagging?.of === source ? lagging.playback : source.playback?.();
    return {
      initialized: isInitialized,
      source: { video: playback ? { ...video, playback } : video, audio },
      output: {
        video: { ...output, ...sentSize(), hardwareAccelerated: false },
        audio: { enabled: feed.isAudioEnabled, codec: "opus" },
      },
      preview: { enabled: isPreviewEnabled },
      publishers: {
        janus: janusStatus(),
        local: isInitialized ? (isPreviewEnabled ? preview.state : "disconnected") : "uninitialized",
      },
      ...(stats ? { publisherStats: stats } : {}),
    };
  }

  let isReportDue = false;
  /** Several changes of one turn make one report. */
  function changed(): void {
    if (isReportDue) return;
    isReportDue = true;
    // The status is built when the report runs, not when it was asked for, so it holds the last of
    // the turn's changes.
    setImmediate(() => {
      isReportDue = false;
      listeners.status(getStatus());
    });
  }

  let wasPlaying = false;
  setInterval(() => {
    const isPlaying = source.clock?.isPlaying ?? false;
    // `wasPlaying` grants one more report after playback has ended by itself; otherwise the final
    // position would never be told.
    if (isPlaying || wasPlaying) changed();
    wasPlaying = isPlaying;
  }, PLAYING_REPORT_MS).unref();

  setInterval(async () => {
    if (!isStreaming || !publisher.output) return;
    const now = await publisher.outboundVideo().catch(() => undefined); // closed meanwhile
    // Streaming may have stopped during the wait. Going on would bring back the figures that
    // `stopStreaming` has just cleared.
    if (!now || !isStreaming) return;
    // Takes the former reading along to compare with; the first one after a start has none.
    stats = publisherStats(now, lastStats, output.bitrate);
    lastStats = now;
    changed();
  }, PUBLISHING_REPORT_MS).unref();

  // Takes only the publisher's output from the feed. The source, its clock and the previews go on.
  function stopStreaming(): true {
    isStreaming = false;
    stats = lastStats = undefined;
    if (publisher.output) feed.remove(publisher.output);
    changed();
    return true;
  }

  // Replaces the source, and the former one is put to rest before the feed loses it. The shared
  // `NO_SOURCE` has no media, so its record is never changed by the handlers below.
  function present(chosen: ChosenSource): true {
    feed.source?.rest();
    feed.source = chosen.media;
    source = chosen;
    if (chosen.media) {
      chosen.media.onGone = () => {
        // A late event of a source that was already replaced must not remove its successor.
        if (source === chosen) present(NO_SOURCE);
      };
      chosen.media.onResize = ({ width, height }) => {
        // Compares with the size reported so far, so a repeated size makes no report.
        if (width === chosen.video.width && height === chosen.video.height) return;
        chosen.video = { ...chosen.video, width, height, sourceWidth: width, sourceHeight: height };
        changed();
      };
    }
    changed();
    return true;
  }

  // Runs a command on the clock and reports its result at once, ending any lag. Screens, windows
  // and the absence of a source have no clock, so a command for them throws.
  function play(work: (clock: PlaybackClock) => void): true {
    if (!source.clock) throw new Error("No active video source");
    work(source.clock);
    lagging = undefined;
    changed();
    return true;
  }

  // Like `play`, but the status keeps the former place for a moment. The snapshot is taken before
  // the work, and `lagging` is set after `play`, which clears it.
  function playLate(work: (clock: PlaybackClock) => void): true {
    const playback = getStatus().source?.video?.playback;
    play(work);
    const lag = playback && { playback, of: source };
    lagging = lag;
    setTimeout(() => {
      // A later command has its own lag, which this timer must leave alone. With seeks at 0 and 60
      // ms, the first timer does nothing at 100 ms and the place from before both is reported
      // until 160 ms.
      if (lagging !== lag) return;
      lagging = undefined;
      changed();
    }, PLAYBACK_LAG_MS);
    return true;
  }

  return {
    initialize(config) {
      // A page may initialise again: settings that it omits are kept.
      Object.assign(output, config?.video);
      // Comes after the merge, since the limit is computed from `output`.
      feed.limit = pictureLimit();
      feed.fps = output.fps;
      publisher.setBitrate(output.bitrate);
      feed.isAudioEnabled = config?.audio?.enabled ?? true;
      if (!isInitialized) {
        keepCoveredWindows();
        // A relay that can't be loaded fails the start, with its reason.
        setTimeout(() => warmUpPublisher().catch(() => {}), WARM_UP_AFTER_MS).unref();
      }
      isInitialized = true;
      changed();
      return true;
    },
    // May come before there is a connection: the flag is kept, and `createOffer` then adds the new
    // output.
    startStreaming() {
      isStreaming = true;
      if (publisher.output) feed.add(publisher.output);
      changed();
      return true;
    },
    stopStreaming,
    getStreamingStatus: () => isStreaming,
    getStatus,
    onStatusChange: listen("status"),
    checkBlockedProcesses: () => switches.blocked(),
    onBlockedProcessesChanged: listen("blocked"),

    selectScreenSource: (displayId) => present(chooseScreen(displayId)),
    selectWindowSource(windowId) {
      const chosen = chooseWindow(windowId);
      // Only a refusal has a `success` key. It is handed back as it is, and the former source
      // stays.
      return "success" in chosen ? chosen : present(chosen);
    },
    selectFileSource(filePath) {
      const chosen = chooseFile(filePath);
      // A file without a video track answers false and leaves the former source in place.
      return chosen !== undefined && present(chosen);
    },
    selectPremiereSource: () => switches.reachPremiere() && present(choosePremiere()),
    checkPremiereSource: () => switches.premiere(),
    clearSource: () => present(NO_SOURCE),

    pausePlayback: () => playLate((it) => it.pause()),
    resumePlayback: () => playLate((it) => it.play()),
    seekTo: (seconds) => playLate((it) => it.seekTo(seconds)),
    setLoop: (loop) =>
      play((it) => {
        it.loops = loop;
      }),
    stepForward: () => play((it) => it.step(1)),
    stepBackward: () => play((it) => it.step(-1)),

    setVideoFPS(fps) {
      // Written as a negation so that NaN is refused too: each comparison with it is false.
      if (!(fps > 0 && fps <= 240)) return false;
      output.fps = feed.fps = fps;
      changed();
      return true;
    },
    setVideoBitrate(bitrate) {
      if (!(bitrate > 0)) return false;
      output.bitrate = bitrate;
      publisher.setBitrate(bitrate);
      changed();
      return true;
    },
    setVideoResolution(width, height) {
      if (!(width > 0 && height > 0)) return false;
      Object.assign(output, { width, height });
      feed.limit = pictureLimit();
      changed();
      return true;
    },
    setAudioEnabled(enabled) {
      feed.isAudioEnabled = enabled;
      changed();
      return true;
    },
    setPreviewEnabled(enabled) {
      isPreviewEnabled = enabled;
      // Adds or removes the clients in the feed alone; their connections stay open, so switching
      // back needs no new offer.
      for (const client of previews) enabled ? feed.add(client) : feed.remove(client);
      changed();
      return true;
    },
    // Pages draw it, over the preview and for viewers.
    setWatermark: () => true,
    getWatermark: () => ({ content: "" }),
    // Frames have eight bits here, whatever the choice.
    setHdrEnabled: () => {},

    setIceServers(servers) {
      publisher.iceServers = servers;
    },
    async createOffer() {
      // The former output leaves the feed before the publisher makes a new connection, and the new
      // one joins it only while streaming.
      if (publisher.output) feed.remove(publisher.output);
      // Forgets the former connection's state, so a failed one doesn't show as an error during the
      // new attempt.
      connectionState = "new";
      const offer = await publisher.createOffer();
      if (isStreaming && publisher.output) feed.add(publisher.output);
      changed();
      return offer;
    },
    setRemoteAnswer: (sdp) => publisher.setRemoteAnswer(sdp),
    addIceCandidate: (...candidate) => publisher.addIceCandidate(...candidate),
    // Leaves `isStreaming` as it is, so a later `createOffer` goes on sending without another
    // start.
    async closePeerConnection() {
      if (publisher.output) feed.remove(publisher.output);
      publisher.close();
      stats = lastStats = undefined;
      changed();
    },
    async getPublisherStatsReport() {
      const entries = await publisher.statistics();
      return entries.length > 0 ? JSON.stringify(entries) : "";
    },
    setOnIceCandidate: listen("candidate"),
    setOnIceGatheringComplete: listen("gatheringComplete"),
    setOnConnectionStateChange: listen("connectionState"),
    setOnIceConnectionStateChange: listen("iceConnectionState"),
    setOnIceGatheringStateChange: listen("iceGatheringState"),

    handleLocalOffer(sdp, clientId, callback) {
      // Turns the promise into the callback's form: an error first, or null and the reply.
      preview.answer(sdp, clientId).then(
        (reply) => callback(null, reply),
        (error) => callback(error),
      );
    },
    handleLocalIceCandidate: (...candidate) => preview.addCandidate(...candidate),
    disconnectLocalClient: (id) => preview.disconnect(id),
    onLocalIceCandidate: listen("localCandidate"),

    getAppIconPng: () => "",
  };
}
