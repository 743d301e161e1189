import type Hls from "hls.js";
import type { Events, FragBufferedData, LevelLoadedData } from "hls.js";
import { type ListenerTarget, listen } from "../../lib/listen";
import { isFiniteNumber, isPositiveNumber } from "../../lib/numbers";
import { lastBufferedEnd } from "./bufferedRanges";
import { type FrameTime, frameIndexAt } from "./frameMath";

// Spelled out, so that pages without a buffered stream don't load hls.js for its enum.
const LEVEL_LOADED = "hlsLevelLoaded" as Events.LEVEL_LOADED;
const FRAG_BUFFERED = "hlsFragBuffered" as Events.FRAG_BUFFERED;

const ELEMENT_EVENTS = [
  "timeupdate",
  "play",
  "playing",
  "pause",
  "seeking",
  "seeked",
  "waiting",
  "stalled",
  "ended",
  "durationchange",
  "progress",
  "loadeddata",
  "canplay",
] as const;

interface PlaylistEvents {
  /** A playlist was loaded. */
  level: { live: boolean; levelDuration: number };
  /** The served playlist is complete. */
  vod: { servedDuration: number };
  /** A fragment was buffered. */
  fragment: { fragmentEnd: number };
}

export type PlayerEvent = { snapshot: PlayerSnapshot } & (
  | { type: (typeof ELEMENT_EVENTS)[number] }
  | { [Type in keyof PlaylistEvents]: { type: Type } & PlaylistEvents[Type] }[keyof PlaylistEvents]
);

/** A media element, or a player with as much of one as `webFilePlayerElementView` has. */
export interface AdaptedElement
  extends ListenerTarget,
    Pick<HTMLMediaElement, "currentTime" | "duration" | "paused" | "loop" | "play" | "pause">,
    Partial<Pick<HTMLMediaElement, "ended" | "readyState" | "buffered" | "playbackRate">> {}

export interface PlayerSnapshot {
  currentTime: number;
  duration: number;
  paused: boolean;
  ended: boolean;
  loop: boolean;
  bufferedEnd: number | null;
  readyState: number;
}

export interface PlayerCapabilities {
  canSeek: boolean;
  canRate: boolean;
  reportsBufferedRange: boolean;
  framePts: boolean;
  lowLatency: boolean;
  autoplayMayBlock: boolean;
  asyncControl: boolean;
  firesEnded: boolean;
}

export type PlayResult = { ok: true } | { ok: false; blocked?: true };

/** The one interface through which playback code drives a player, whatever feeds its element. */
export interface PlayerAdapter {
  /** A label for logs. Decisions go by `capabilities`. */
  readonly kind: "hls" | "native-hls" | "mp4" | "webrtc" | "desktop-hls-preview";
  readonly capabilities: PlayerCapabilities;
  snapshot(): PlayerSnapshot;
  play(): Promise<PlayResult>;
  pause(): Promise<void>;
  seek(position: number): Promise<void>;
  setLoop(on: boolean): Promise<void>;
  setRate?(rate: number): void;
  restartFromStart(): Promise<void>;
  /** Without `types`, every event. Returns the unsubscribe function. */
  subscribe(listener: (event: PlayerEvent) => void, types?: readonly PlayerEvent["type"][]): () => void;
  emit<Type extends keyof PlaylistEvents>(type: Type, fields: PlaylistEvents[Type]): void;
  dispose(): void;
}

export interface HlsPlayerAdapter extends PlayerAdapter {
  attachHls(instance: Hls | null): void;
}

export interface WebRtcPlayerAdapter extends PlayerAdapter {
  currentFrame(): { pts: number; fps: number | null; frame: number | null } | null;
}

const FILE_CAPABILITIES: PlayerCapabilities = {
  canSeek: true,
  canRate: true,
  reportsBufferedRange: true,
  framePts: false,
  lowLatency: false,
  autoplayMayBlock: true,
  asyncControl: false,
  firesEnded: true,
};

const WEBRTC_CAPABILITIES: PlayerCapabilities = {
  canSeek: false,
  canRate: false,
  reportsBufferedRange: false,
  framePts: true,
  lowLatency: true,
  autoplayMayBlock: true,
  asyncControl: false,
  firesEnded: false,
};

interface MediaElementAdapterOptions extends Pick<PlayerAdapter, "kind" | "capabilities"> {
  /** A better source of the position than the element's own time. */
  readTime?: () => number | null | undefined;
  /** Never fall back to the element's time. */
  readTimeOnly?: boolean;
}

export function createMediaElementAdapter(
  element: AdaptedElement,
  { kind, capabilities, readTime, readTimeOnly }: MediaElementAdapterOptions,
): PlayerAdapter {
  const subscriptions = new Set<{ deliver(event: PlayerEvent): void; unsubscribe(): void }>();

  function snapshot(): PlayerSnapshot {
    const time = readTime?.();
    const ownTime = readTimeOnly ? Number.NaN : element.currentTime;
    const { duration, paused, ended = false, loop, readyState = 0, buffered } = element;
    const currentTime = isFiniteNumber(time) ? time : ownTime;
    return {
      currentTime,
      duration,
      paused,
      ended,
      loop,
      readyState,
      bufferedEnd: buffered ? lastBufferedEnd({ buffered }) : null,
    };
  }

  async function play(): Promise<PlayResult> {
    try {
      await element.play();
      return { ok: true };
    } catch (error) {
      const isBlocked = error instanceof DOMException && error.name === "NotAllowedError";
      return { ok: false, ...(isBlocked && { blocked: true }) };
    }
  }

  async function seek(position: number): Promise<void> {
    // The element throws on a position that is not finite.
    if (capabilities.canSeek && Number.isFinite(position)) element.currentTime = position;
  }

  return {
    kind,
    capabilities,
    snapshot,
    play,
    seek,
    pause: async () => element.pause(),
    async setLoop(on) {
      element.loop = on;
    },
    ...(capabilities.canRate && {
      setRate(rate: number) {
        element.playbackRate = rate;
      },
    }),
    async restartFromStart() {
      element.currentTime = 0;
      await play();
    },
    subscribe(listener, types) {
      const wants = (type: PlayerEvent["type"]) => !types || types.includes(type);
      const stopListening = listen(
        element,
        Object.fromEntries(
          ELEMENT_EVENTS.filter(wants).map((type) => [type, () => listener({ type, snapshot: snapshot() })]),
        ),
      );
      const subscription = {
        deliver(event: PlayerEvent) {
          if (wants(event.type)) listener(event);
        },
        unsubscribe() {
          stopListening();
          subscriptions.delete(subscription);
        },
      };
      subscriptions.add(subscription);
      return subscription.unsubscribe;
    },
    emit(type, fields) {
      for (const { deliver } of [...subscriptions]) {
        deliver({ type, snapshot: snapshot(), ...fields } as PlayerEvent);
      }
    },
    dispose() {
      for (const { unsubscribe } of subscriptions) unsubscribe();
    },
  };
}

interface HlsAdapterOptions {
  kind?: PlayerAdapter["kind"];
  lowLatency?: boolean;
  capabilities?: Partial<PlayerCapabilities>;
  /** For an owner that replaces its instance without attaching the new one. */
  getHls?: () => Hls | null;
}

export function createHlsLibraryAdapter(
  element: HTMLMediaElement,
  { kind = "hls", lowLatency = false, capabilities, getHls }: HlsAdapterOptions = {},
): HlsPlayerAdapter {
  const base = createMediaElementAdapter(element, {
    kind,
    capabilities: { ...FILE_CAPABILITIES, lowLatency, ...capabilities },
  });
  let attached: Hls | null = null;

  function onLevelLoaded(_event: Events, { details }: LevelLoadedData): void {
    base.emit("level", { live: details.live, levelDuration: details.totalduration });
    if (!details.live) base.emit("vod", { servedDuration: details.totalduration });
  }

  function onFragBuffered(_event: Events, { frag }: FragBufferedData): void {
    base.emit("fragment", { fragmentEnd: (frag.start || 0) + (frag.duration || 0) });
  }

  function attachHls(instance: Hls | null): void {
    attached?.off(LEVEL_LOADED, onLevelLoaded);
    attached?.off(FRAG_BUFFERED, onFragBuffered);
    attached = instance;
    attached?.on(LEVEL_LOADED, onLevelLoaded);
    attached?.on(FRAG_BUFFERED, onFragBuffered);
  }

  return {
    ...base,
    attachHls,
    async restartFromStart() {
      element.currentTime = 0;
      const hls = getHls ? getHls() : attached;
      hls?.stopLoad();
      hls?.startLoad(0);
      await base.play();
    },
    dispose() {
      attachHls(null);
      base.dispose();
    },
  };
}

export function createDesktopHlsPreviewAdapter(
  element: HTMLMediaElement,
  getHls: () => Hls | null,
): HlsPlayerAdapter {
  return createHlsLibraryAdapter(element, {
    kind: "desktop-hls-preview",
    capabilities: { autoplayMayBlock: false },
    getHls,
  });
}

/** The browser's own HLS playback shows that a playlist is complete only by a finite duration. */
export function createNativeHlsAdapter(element: HTMLMediaElement): PlayerAdapter {
  const adapter = createMediaElementAdapter(element, { kind: "native-hls", capabilities: FILE_CAPABILITIES });
  let wasComplete = isPositiveNumber(element.duration);
  adapter.subscribe(() => {
    const isComplete = isPositiveNumber(element.duration);
    if (isComplete && !wasComplete) adapter.emit("vod", { servedDuration: element.duration });
    wasComplete = isComplete;
  }, ["durationchange"]);
  return adapter;
}

/** For the element of a file that a browser publishes. */
export function createMp4PlayerAdapter(element: AdaptedElement): PlayerAdapter {
  return createMediaElementAdapter(element, { kind: "mp4", capabilities: FILE_CAPABILITIES });
}

/** A live stream's element counts from when it was attached, so the file time comes from the frames. */
export function createWebRtcPlayerAdapter(
  element: HTMLMediaElement,
  readTime: () => number | null | undefined,
  readFrame: () => FrameTime | null | undefined,
): WebRtcPlayerAdapter {
  return {
    ...createMediaElementAdapter(element, {
      kind: "webrtc",
      capabilities: WEBRTC_CAPABILITIES,
      readTime,
      readTimeOnly: true,
    }),
    setLoop: async () => {},
    restartFromStart: async () => {},
    currentFrame() {
      const { pts, fps } = readFrame() ?? {};
      if (!isFiniteNumber(pts) || pts < 0) return null;
      return isPositiveNumber(fps)
        ? { pts, fps, frame: frameIndexAt(pts, fps) }
        : { pts, fps: null, frame: null };
    },
  };
}
