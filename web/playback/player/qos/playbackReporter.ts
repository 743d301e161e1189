import type { EventProperties } from "../../../analytics/scrubEventProperties";
import { playbackSessionKey } from "./deliveryInfo";
import {
  createDeliveryQos,
  type DeliveryQos,
  noteSeekAbandoned,
  noteSeekEnd,
  noteSeekStart,
  noteStallEnd,
  noteStallStart,
} from "./deliveryQos";
import {
  collectElementCounters,
  createPlaybackSession,
  type PlaybackDescription,
  type PlaybackEndReason,
  type PlaybackSession,
  resumedPlaybackSession,
  SAMPLE_INTERVAL_MS,
  takeFrameBaseline,
  trackPlaybackSample,
  trackPlaybackSummary,
} from "./playbackSession";

/** A player that is re-created within this time continues its session. */
const LINGER_MS = 5000;

const lingering = new Map<string, { session: PlaybackSession; timer: ReturnType<typeof setTimeout> }>();

/**
 * Holds the playback session of one player until `signal` aborts. The session then lingers, so that the next
 * player of the same room and asset can continue it. Leaving the page reports it at once.
 */
export class PlaybackReporter {
  session: PlaybackSession | undefined;
  private pendingQos = createDeliveryQos(Date.now());
  private bfcacheEnded: PlaybackSession | undefined;

  constructor(
    private readonly video: HTMLVideoElement,
    private readonly signal: AbortSignal,
  ) {
    // Adding the same listener again has no effect.
    window.addEventListener("pagehide", flushLingeringSessions);
    const onPageHide = ({ persisted }: PageTransitionEvent) =>
      this.reportPlaybackSummary(true, persisted ? "bfcache" : undefined);
    window.addEventListener("pagehide", onPageHide, { signal });
    window.addEventListener("pageshow", () => this.resumePlaybackAfterBfcache(), { signal });
    signal.addEventListener("abort", () => this.endPlaybackSoon());
  }

  /** The session's counters, or those that the next session will adopt. */
  get qos(): DeliveryQos {
    return this.session?.qos ?? this.pendingQos;
  }

  noteManifestRequested(): void {
    this.pendingQos = createDeliveryQos(Date.now());
  }

  /** Opens the session for `description`, unless it runs or lingers already. Another asset's is reported first. */
  open(description: PlaybackDescription): { session: PlaybackSession; isContinued: boolean } {
    const key = playbackSessionKey(description);
    if (this.session && playbackSessionKey(this.session.description) !== key)
      this.reportPlaybackSummary(false);
    const continued = this.session ?? reclaimLingeringSession(key);
    const session = continued ?? createPlaybackSession(description, this.pendingQos);
    this.session = session;
    session.qos.manifestParsedAt ??= Date.now();
    takeFrameBaseline(session, this.video);
    return { session, isContinued: continued !== undefined };
  }

  /** Counts the element's stalls and seeks, and sends a sample at intervals while it plays. */
  trackElementQos(options: { sampleProps?: () => EventProperties; onStall?: () => void }): void {
    const { video, signal } = this;
    let hasPlayed = false;
    const on = (event: keyof HTMLMediaElementEventMap, handle: (qos: DeliveryQos, now: number) => void) =>
      video.addEventListener(event, () => handle(this.qos, Date.now()), { signal });
    const noteFirstFrame = (qos: DeliveryQos, now: number) => {
      qos.firstFrameAt ??= now;
    };
    on("loadeddata", noteFirstFrame);
    on("playing", (qos, now) => {
      hasPlayed = true;
      noteFirstFrame(qos, now);
      noteStallEnd(qos, now);
      noteSeekEnd(qos, now);
    });
    on("waiting", (qos, now) => {
      if (!hasPlayed || video.seeking) return;
      noteStallStart(qos, now);
      options.onStall?.();
    });
    on("seeking", noteSeekStart);
    on("seeked", noteSeekEnd);
    on("canplay", noteSeekEnd);
    on("pause", (qos, now) => {
      noteStallEnd(qos, now);
      if (!video.seeking) noteSeekAbandoned(qos);
    });
    on("emptied", noteSeekAbandoned);

    const sampler = setInterval(() => {
      if (this.session && !video.paused) trackPlaybackSample(this.session, video, options.sampleProps?.());
    }, SAMPLE_INTERVAL_MS);
    signal.addEventListener("abort", () => clearInterval(sampler));
  }

  private closeSession(): PlaybackSession | undefined {
    const { session } = this;
    this.session = undefined;
    if (!session) return undefined;
    session.endedAt = Date.now();
    collectElementCounters(session, this.video);
    return session;
  }

  reportPlaybackSummary(unloading: boolean, endReason?: PlaybackEndReason): void {
    const session = this.closeSession();
    if (!session) return;
    trackPlaybackSummary(session, unloading, endReason);
    if (endReason === "bfcache") this.bfcacheEnded = session;
  }

  resumePlaybackAfterBfcache(): void {
    const ended = this.bfcacheEnded;
    this.bfcacheEnded = undefined;
    if (!ended || this.session) return;
    this.session = resumedPlaybackSession(ended);
    takeFrameBaseline(this.session, this.video);
  }

  endPlaybackSoon(): void {
    noteSeekAbandoned(this.qos);
    const session = this.closeSession();
    if (session) lingerPlaybackSession(session);
  }
}

function lingerPlaybackSession(session: PlaybackSession): void {
  const key = playbackSessionKey(session.description);
  flushLingeringSession(key, false);
  lingering.set(key, { session, timer: setTimeout(() => flushLingeringSession(key, false), LINGER_MS) });
}

function takeLingeringSession(key: string): PlaybackSession | undefined {
  const entry = lingering.get(key);
  clearTimeout(entry?.timer);
  lingering.delete(key);
  return entry?.session;
}

function reclaimLingeringSession(key: string): PlaybackSession | undefined {
  const session = takeLingeringSession(key);
  if (session) session.endedAt = undefined;
  return session;
}

function flushLingeringSession(key: string, unloading: boolean): void {
  const session = takeLingeringSession(key);
  if (session) trackPlaybackSummary(session, unloading);
}

function flushLingeringSessions(): void {
  for (const key of [...lingering.keys()]) flushLingeringSession(key, true);
}
