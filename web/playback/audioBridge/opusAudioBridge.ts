import { listen } from "../../lib/listen";
import { reportedPath } from "../../platform/redactUrl";
import { isAdvancing } from "../sync/bufferedRanges";
import {
  createCompiledOpusDecoder,
  createPlatformOpusDecoder,
  type DecodedAudio,
  hasPlatformOpusDecoder,
  type OpusDecoder,
} from "./opusDecoders";
import {
  classifySegment,
  extractOpusSamples,
  type OpusTrackConfig,
  parseOpusTrackConfig,
} from "./opusSegments";

export const OPUS_BRIDGE_TUNING = {
  /** Scheduling starts this far ahead of the audio clock. */
  leadSeconds: 0.12,
  /** A larger drift is corrected at once. */
  maxDriftSeconds: 0.35,
  /** People notice 45 ms. A smaller drift is only corrected when it lasts, since the clocks' own jitter comes near. */
  lastingDriftSeconds: 0.025,
  lastingDriftChecks: 4,
  driftCheckMs: 250,
  maxQueueSeconds: 30,
} as const;

export interface OpusBridgeOptions {
  /** "auto" loads a compiled decoder where the browser has none of its own. */
  decoder?: "auto";
  /** Returns the media time that the audio follows, or null while it is unknown. By default the element's. */
  clock?(): number | null;
  /** The first audio was scheduled. */
  onAudio?(): void;
}

interface QueuedAudio {
  ptsSeconds: number;
  buffer: AudioBuffer;
  node?: AudioBufferSourceNode;
}

/** A media time, and when it is scheduled on the audio context's clock. */
interface Anchor {
  mediaTime: number;
  audioTime: number;
  rate: number;
}

const ROUNDING_SECONDS = 0.001;
const GESTURES = ["pointerdown", "keydown", "touchend"];

/** Decodes the Opus of loaded segments itself, and plays it in step with a video element. */
export class OpusAudioBridge {
  private readonly output: GainNode;
  private readonly lifetime = new AbortController();
  private config: OpusTrackConfig | undefined;
  private initUrl: string | undefined;
  private decoder: OpusDecoder | undefined;
  /** Tells which decoder a late result belongs to. */
  private decoderNumber = 0;
  private anchor: Anchor | undefined;
  /** Where the last scheduled buffer ends on the audio clock. */
  private tail = 0;
  private queue: QueuedAudio[] = [];
  private isPlaying: boolean;
  private lastCheckedTime: number;
  /** How many checks in a row have found a drift. */
  private driftedChecks = 0;
  private hasStarted = false;

  /** Returns null where the page can't play or decode audio. */
  static open(video: HTMLVideoElement, options: OpusBridgeOptions = {}): OpusAudioBridge | null {
    const canDecode = hasPlatformOpusDecoder() || options.decoder === "auto";
    return canDecode && "AudioContext" in globalThis
      ? new OpusAudioBridge(video, options, new AudioContext())
      : null;
  }

  private constructor(
    private readonly video: HTMLVideoElement,
    private readonly options: OpusBridgeOptions,
    private readonly context: AudioContext,
  ) {
    this.output = context.createGain();
    this.output.connect(context.destination);
    this.syncGain(video.volume, video.muted);
    this.isPlaying = isAdvancing(video);
    this.lastCheckedTime = video.currentTime;

    const { signal } = this.lifetime;
    const onHalt = () => this.halt();
    const checkDrift = () => this.checkDrift();
    const stopListening = [
      listen(video, {
        pause: onHalt,
        waiting: onHalt,
        seeking: onHalt,
        playing: () => this.resumePlaying(),
        // hls.js catches up with the live edge by playing faster.
        ratechange: () => this.anchor && this.synchronize(),
        timeupdate: checkDrift,
      }),
      listen(context, { statechange: () => this.onContextChange() }),
    ];
    const timer = setInterval(checkDrift, OPUS_BRIDGE_TUNING.driftCheckMs);
    signal.addEventListener("abort", () => {
      clearInterval(timer);
      for (const stop of stopListening) stop();
    });
    this.resumeContext();
  }

  feedSegment(bytes: ArrayBuffer, url: string): void {
    if (this.lifetime.signal.aborted) return;
    try {
      this.readSegment(new Uint8Array(bytes), url);
    } catch (error) {
      console.warn("[OpusAudioBridge] failed to process segment", reportedPath(url), error);
    }
  }

  syncGain(volume: number, muted: boolean): void {
    this.output.gain.value = muted ? 0 : volume;
  }

  destroy(): void {
    this.lifetime.abort();
    this.stopNodes();
    this.queue = [];
    this.decoderNumber += 1;
    this.decoder?.close();
    this.output.disconnect();
    this.context.close().catch(() => {});
  }

  private readSegment(bytes: Uint8Array, url: string): void {
    const kind = classifySegment(bytes);
    const config = kind === "init" ? parseOpusTrackConfig(bytes) : null;
    if (config) {
      // hls.js may load it again with every part. Starting over each time would leave nothing to play.
      if (url === this.initUrl) return;
      this.initUrl = url;
      this.config = config;
      this.startDecoder(config);
      this.stopNodes();
      this.queue = [];
      this.anchor = undefined;
    } else if (kind === "media" && this.config && this.decoder) {
      for (const sample of extractOpusSamples(bytes, this.config)) this.decoder.decode(sample);
    }
  }

  private startDecoder(config: OpusTrackConfig): void {
    this.decoder?.close();
    this.decoder = undefined;
    const number = ++this.decoderNumber;
    const isCurrent = () => number === this.decoderNumber;
    const output = (audio: DecodedAudio) => {
      if (!isCurrent()) return;
      try {
        this.takeAudio(audio);
      } catch (error) {
        console.warn("[OpusAudioBridge] failed to schedule decoded frame", error);
      }
    };
    if (hasPlatformOpusDecoder()) {
      this.decoder = createPlatformOpusDecoder(config, output, () => {
        if (!isCurrent()) return;
        this.anchor = undefined;
        this.startDecoder(config);
      });
      return;
    }
    createCompiledOpusDecoder(config, output, () => import("opus-decoder")).then(
      (decoder) => {
        if (!isCurrent()) return decoder.close();
        this.decoder = decoder;
        console.info("[OpusAudioBridge] compiled decoder ready");
      },
      (error: unknown) => console.warn("[OpusAudioBridge] no decoder could be loaded: no audio", error),
    );
  }

  private takeAudio({ channels, sampleRate, ptsSeconds }: DecodedAudio): void {
    const [first] = channels;
    if (!first) return;
    if (this.context.state !== "running") {
      this.anchor = undefined;
      return;
    }
    const buffer = this.context.createBuffer(channels.length, first.length, sampleRate);
    for (const [index, channel] of channels.entries()) buffer.copyToChannel(channel, index);
    const audio: QueuedAudio = { ptsSeconds, buffer };

    if (this.isPlaying && this.anchor) {
      if (this.schedule(audio)) this.queue.push(audio);
      return;
    }
    this.queue.push(audio);
    if (this.isPlaying) {
      this.anchorToClock();
      if (this.anchor) this.reschedule();
    }
    this.trimQueue();
  }

  // ---- following the element

  private halt(): void {
    this.isPlaying = false;
    this.stopNodes();
    this.anchor = undefined;
  }

  private resumePlaying(): void {
    this.isPlaying = true;
    if (this.context.state === "running") this.synchronize();
  }

  private checkDrift(): void {
    const { video, context, options } = this;
    const hasMoved = video.currentTime !== this.lastCheckedTime;
    this.lastCheckedTime = video.currentTime;
    // Some browsers go on after a stall without a "playing" event.
    if (hasMoved && !this.isPlaying && !video.paused && !video.seeking) this.resumePlaying();
    if (!this.isPlaying || context.state !== "running") return;
    if (!this.anchor) {
      if (options.clock && this.queue.length > 0) this.synchronize();
      return;
    }
    const time = this.readClock();
    if (time === null) return;
    const { mediaTime, audioTime, rate } = this.anchor;
    const heardTime = mediaTime + (context.currentTime - this.outputLatency() - audioTime) * rate;
    const drift = Math.abs(heardTime - time);
    const { maxDriftSeconds, lastingDriftSeconds, lastingDriftChecks } = OPUS_BRIDGE_TUNING;
    this.driftedChecks = drift > lastingDriftSeconds ? this.driftedChecks + 1 : 0;
    if (drift > maxDriftSeconds || this.driftedChecks >= lastingDriftChecks) this.synchronize();
  }

  private readClock(): number | null {
    return this.options.clock ? this.options.clock() : this.video.currentTime;
  }

  /** From a time on the audio clock until it is heard. */
  private outputLatency(): number {
    // Safari only knows the first part of it.
    return this.context.outputLatency || this.context.baseLatency || 0;
  }

  private synchronize(): void {
    this.anchorToClock();
    this.reschedule();
  }

  private anchorToClock(): void {
    const time = this.readClock();
    this.anchor = undefined;
    if (time === null) return;
    this.driftedChecks = 0;
    const { leadSeconds } = OPUS_BRIDGE_TUNING;
    const rate = this.video.playbackRate || 1;
    // By then the video is further on, too.
    const mediaTime = time + (leadSeconds + this.outputLatency()) * rate;
    this.anchor = { mediaTime, audioTime: this.context.currentTime + leadSeconds, rate };
  }

  // ---- scheduling

  private reschedule(): void {
    // What plays goes on until the new schedule begins.
    this.stopNodes(this.anchor?.audioTime);
    if (!this.anchor) return;
    this.tail = this.anchor.audioTime;
    this.queue = this.queue.filter((audio) => this.schedule(audio, { dropsLate: true }));
  }

  /** Returns false when it is too late for this audio. */
  private schedule(
    audio: QueuedAudio,
    { dropsLate }: { dropsLate: boolean } = { dropsLate: this.options.clock !== undefined },
  ): boolean {
    const { context, anchor } = this;
    if (!anchor) return false;
    const { mediaTime, audioTime, rate } = anchor;
    // Audio from before the anchor would delay all that follows it.
    const skipped = Math.max(0, mediaTime - audio.ptsSeconds);
    if (skipped > audio.buffer.duration - ROUNDING_SECONDS) return false;
    const now = context.currentTime;
    const due = audioTime + (audio.ptsSeconds + skipped - mediaTime) / rate;
    if (dropsLate && due < now) return false;
    const start = Math.max(due, this.tail, now);
    const node = context.createBufferSource();
    node.buffer = audio.buffer;
    node.playbackRate.value = rate;
    node.connect(this.output);
    node.onended = () => {
      if (audio.node === node) this.queue = this.queue.filter((queued) => queued !== audio);
    };
    node.start(start, skipped);
    audio.node = node;
    this.tail = start + (audio.buffer.duration - skipped) / rate;
    if (!this.hasStarted) this.options.onAudio?.();
    this.hasStarted = true;
    return true;
  }

  private stopNodes(audioTime?: number): void {
    for (const audio of this.queue) stopNode(audio, audioTime);
  }

  private trimQueue(): void {
    let seconds = this.queue.reduce((sum, { buffer }) => sum + buffer.duration, 0);
    while (seconds > OPUS_BRIDGE_TUNING.maxQueueSeconds) {
      const oldest = this.queue.shift();
      if (!oldest) return;
      stopNode(oldest);
      seconds -= oldest.buffer.duration;
    }
  }

  // ---- the browser's permission to play

  private onContextChange(): void {
    const { state } = this.context;
    if (state === "closed") return;
    if (state === "running") {
      if (this.isPlaying) this.synchronize();
      else this.anchor = undefined;
      return;
    }
    this.stopNodes();
    this.anchor = undefined;
    this.resumeContext();
  }

  /** Browsers may refuse until the viewer does something in the page. */
  private resumeContext(): void {
    this.resume();
    for (const gesture of GESTURES) {
      window.addEventListener(gesture, this.resume, { once: true, signal: this.lifetime.signal });
    }
  }

  private readonly resume = () => void this.context.resume().catch(() => {});
}

/** At once, or at a time on the audio clock. */
function stopNode(audio: QueuedAudio, audioTime?: number): void {
  const { node } = audio;
  // Before it stops: its "ended" event must not take the audio out of the queue.
  audio.node = undefined;
  node?.stop(audioTime);
  if (audioTime === undefined) node?.disconnect();
}
