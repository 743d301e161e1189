import { listen } from "../../lib/listen";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { clamp, isPositiveNumber } from "../../lib/numbers";
import { seekableFile } from "../../media/chunks/seekableFile";
import { describeSourceMedia } from "../../media/container/describeSourceMedia";
import { readMovie } from "../../media/container/parseMoov";
import { probeMatroskaFile } from "../../media/container/probeMatroskaFile";
import { isWebKitNotChrome } from "../../platform/platform";
import type { AdaptedElement } from "../../playback/sync/playerAdapter";
import type { SourceMediaDescriptor } from "../../stores/sourceMedia";
import { type AacHeaderInfo, normalizeAacChannelLayout } from "./aacChannelLayout";
import { CanvasFramePath } from "./canvasFramePath";
import { copyInMemory } from "./copyInMemory";
import type { ProbedSourceMedia } from "./decoder/workerMessages";
import {
  type DrawnTime,
  type FrameDrawnListener,
  type FramePath,
  mountOffscreenToPreventSuspend,
} from "./framePath";
import { mixableChannels } from "./mixableChannels";
import { probeMp4FrameRate } from "./probeMp4FrameRate";
import { watchAudioSilence } from "./watchAudioSilence";
import { WebCodecsFrameSource } from "./webCodecsFrameSource";

const DEFAULT_TARGET_FPS = 30;
const BEFORE_END_SECONDS = 0.001;
/**
 * Not the presenter's own device: a headset in a call runs at the rate of a telephone, and one that another program
 * holds would keep the film from playing. Only Chromium can do without any.
 */
const AUDIO_OUTPUT: AudioContextOptions & { sinkId: { type: "none" } } = {
  sampleRate: 48_000,
  sinkId: { type: "none" },
};
const ELEMENT_EVENTS = ["play", "pause", "seeked", "ended", "durationchange", "timeupdate"] as const;

export type WebFilePlayerEvents = Record<(typeof ELEMENT_EVENTS)[number] | "looping-change", undefined> & {
  "audio-silent": AacHeaderInfo;
  /** The file can't be played any further, as when its drive was removed. May come repeatedly. */
  unreadable: undefined;
};

export class FileLoadError extends Error {
  override readonly name = "FileLoadError";

  constructor(
    message: string,
    /** This browser will never play the file. */
    readonly unsupported: boolean,
  ) {
    super(message);
  }
}

/** Turns a local file into a stream to publish. A hidden element is its clock and the source of its audio. */
export class WebFilePlayer extends LoggedEventEmitter<WebFilePlayerEvents> {
  /** 0 when unknown. */
  fileFps = 0;
  sourceMedia: SourceMediaDescriptor | null = null;
  sourceHasAudio: boolean | undefined;
  private readonly video = document.createElement("video");
  private readonly lifetime = new AbortController();
  private objectUrl = "";
  private audioHeader: AacHeaderInfo | null = null;
  private audioContext: AudioContext | null = null;
  private framePath: FramePath | null = null;
  private publishStream: MediaStream | null = null;

  private readonly targetFps: number;

  constructor(
    readonly file: File,
    { targetFps = DEFAULT_TARGET_FPS }: { targetFps?: number } = {},
  ) {
    super("WebFilePlayer");
    this.targetFps = targetFps;
    Object.assign(this.video, { crossOrigin: "anonymous", playsInline: true, preload: "auto" });
    for (const name of ELEMENT_EVENTS) this.video.addEventListener(name, () => this.emit(name));
  }

  get fileName(): string {
    return this.file.name;
  }

  /** Resolves when the element can play and the frame path is decided. Rejects when disposed meanwhile. */
  async load(): Promise<void> {
    const { file, video } = this;
    const { signal } = this.lifetime;
    const header = isWebKitNotChrome() ? await normalizeAacChannelLayout(file) : null;
    const played = await copyInMemory(header?.file ?? (await seekableFile(file)));
    signal.throwIfAborted();
    if (header) {
      const { file: _repaired, ...info } = header;
      this.audioHeader = info;
    }
    this.objectUrl = URL.createObjectURL(played);
    mountOffscreenToPreventSuspend(video);
    await this.whenLoaded();
    if (!video.videoWidth || !video.videoHeight) {
      throw new FileLoadError("Browser cannot decode this video codec", true);
    }
    const onSourceMedia = (media: ProbedSourceMedia) => this.keepSourceMedia(media);
    const onUnreadable = () => this.emit("unreadable");
    // An element that has failed neither plays nor seeks any more.
    video.addEventListener("error", () => {
      console.error("[WebFilePlayer] playback failed:", video.error?.message);
      onUnreadable();
    });
    const [frameSource, fileFps] = await Promise.all([
      WebCodecsFrameSource.create(played, video, this.targetFps, { onSourceMedia, onUnreadable }),
      probeMp4FrameRate(file),
    ]);
    if (signal.aborted) frameSource?.dispose();
    signal.throwIfAborted();
    this.framePath = frameSource;
    this.fileFps = fileFps;
    // The stream's audio depends on the number of channels.
    const media = this.sourceMedia ? null : await readSourceMedia(file);
    signal.throwIfAborted();
    if (media) onSourceMedia(media);
  }

  buildStream(): MediaStream {
    this.framePath ??= new CanvasFramePath(this.video, { targetFps: this.targetFps, fileFps: this.fileFps });
    this.publishStream ??= new MediaStream([this.framePath.track, ...this.buildAudioTracks()]);
    return this.publishStream;
  }

  async play(): Promise<void> {
    await this.audioContext?.resume();
    await this.video.play();
  }

  pause(): void {
    this.video.pause();
  }

  seek(seconds: number): void {
    const time = this.withinFile(seconds);
    if (this.framePath) this.framePath.seek(time);
    else this.video.currentTime = time;
  }

  /** Resolves with the pts of the frame that is published then; null when none came, or playback has resumed. */
  async pauseExact(seconds: number, options: { webkit?: boolean } = {}): Promise<number | null> {
    this.video.pause();
    const pts = await this.framePath?.landOn(this.withinFile(seconds), options);
    return this.framePath && this.video.paused ? (pts ?? null) : null;
  }

  getCurrentTime = () => this.video.currentTime;
  getDuration = () => this.video.duration;
  isPaused = () => this.video.paused;
  isLooping = () => this.video.loop;

  setLooping(isLooping: boolean): void {
    if (this.video.loop === isLooping) return;
    this.video.loop = isLooping;
    this.emit("looping-change");
  }

  currentDrawnTime(): DrawnTime {
    return this.framePath?.drawnTime() ?? { time: this.video.currentTime, kind: "time" };
  }

  /** Takes effect once the stream is built. */
  setFrameDrawnListener(listener: FrameDrawnListener | null): void {
    this.framePath?.setFrameDrawnListener(listener);
  }

  /** Returns whether the port was taken; only the worker can use one. */
  setDrawPort(port: MessagePort): boolean {
    this.frameSource?.setDrawPort(port);
    return this.frameSource !== null;
  }

  describeSource() {
    const stats = this.frameSource?.engineStats;
    return {
      engine: this.framePath?.engine ?? "canvas",
      sourceWidth: this.video.videoWidth || undefined,
      sourceHeight: this.video.videoHeight || undefined,
      ...(stats && {
        engineLateFrames: stats.lateFrames,
        engineMaxLateMs: stats.maxLateMs,
        engineSlowReads: stats.slowReads,
        engineMaxReadMs: stats.maxReadMs,
      }),
    };
  }

  dispose(): void {
    if (this.lifetime.signal.aborted) return;
    this.lifetime.abort();
    this.removeAllListeners();
    this.framePath?.dispose();
    this.framePath = null;
    for (const track of this.publishStream?.getTracks() ?? []) track.stop();
    this.audioContext?.close().catch(() => {});
    this.video.pause();
    this.video.removeAttribute("src");
    this.video.load();
    this.video.remove();
    URL.revokeObjectURL(this.objectUrl);
  }

  private get frameSource(): WebCodecsFrameSource | null {
    return this.framePath instanceof WebCodecsFrameSource ? this.framePath : null;
  }

  private withinFile(seconds: number): number {
    const { duration } = this.video;
    return clamp(seconds, 0, isPositiveNumber(duration) ? duration - BEFORE_END_SECONDS : Infinity);
  }

  private keepSourceMedia({ hasAudioTrack, ...media }: ProbedSourceMedia): void {
    this.sourceMedia = media;
    this.sourceHasAudio = hasAudioTrack;
  }

  private whenLoaded(): Promise<void> {
    const { video } = this;
    const { signal } = this.lifetime;
    let unlisten: () => void;
    return new Promise<void>((resolve, reject) => {
      unlisten = listen(video, { canplay: () => resolve(), error: () => reject(loadErrorOf(video.error)) });
      signal.addEventListener("abort", () => reject(signal.reason));
      video.src = this.objectUrl;
    }).finally(() => unlisten());
  }

  /**
   * The audio goes into the stream and not to the speakers. A file without any gives a silent track, and needs this too:
   * in a hidden page Chromium pauses a silent video that Web Audio doesn't read.
   */
  private buildAudioTracks(): MediaStreamTrack[] {
    const context = new AudioContext(AUDIO_OUTPUT);
    this.audioContext = context;
    const { sourceAudioChannels } = this.sourceMedia ?? {};
    const source = mixableChannels(context.createMediaElementSource(this.video), sourceAudioChannels);
    const destination = context.createMediaStreamDestination();
    source.connect(destination);
    const header = this.audioHeader;
    if (header?.hasAudio && !header.safariDecodes) {
      const onSilent = () => this.emit("audio-silent", header);
      const stopWatching = watchAudioSilence({ media: this.video, context, source, onSilent });
      this.lifetime.signal.addEventListener("abort", stopWatching);
    }
    return destination.stream.getAudioTracks();
  }
}

/** The player with the members of a media element, for a player adapter. */
export function webFilePlayerElementView(player: WebFilePlayer): AdaptedElement {
  return {
    get currentTime() {
      return player.getCurrentTime();
    },
    set currentTime(seconds) {
      player.seek(seconds);
    },
    get duration() {
      return player.getDuration();
    },
    get paused() {
      return player.isPaused();
    },
    get loop() {
      return player.isLooping();
    },
    set loop(isLooping) {
      player.setLooping(isLooping);
    },
    play: () => player.play(),
    pause: () => player.pause(),
    // The player's events have the element's names, but bring no event object.
    addEventListener: (type, listener) => player.on(type as "ended", listener as () => void),
    removeEventListener: (type, listener) => player.off(type as "ended", listener as () => void),
  };
}

function loadErrorOf(error: MediaError | null): FileLoadError {
  return error?.code === MediaError.MEDIA_ERR_SRC_NOT_SUPPORTED
    ? new FileLoadError("Browser cannot decode this file format", true)
    : new FileLoadError(`Failed to load video (error code ${error?.code ?? "unknown"})`, false);
}

async function readSourceMedia(file: File): Promise<ProbedSourceMedia | null> {
  const matroska = await probeMatroskaFile(file);
  if (matroska) return matroska;
  const parsed = await readMovie(file).catch(() => null);
  if (!parsed) return null;
  const media = describeSourceMedia({ parsed, fileName: file.name, fileSize: file.size });
  return { ...media, hasAudioTrack: parsed.audioTrack !== null };
}
