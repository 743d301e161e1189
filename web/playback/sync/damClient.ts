import { useCallback, useSyncExternalStore } from "react";
import { listen } from "../../lib/listen";
import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { DeviceType } from "../../platform/platform";
import type { DrmConfig } from "../../realtime/events/files";
import { sharedStore } from "../../stores/sharedStore";
import type { StreamRecord } from "../../stores/streamRecord";
import { DamType, PlaybackCommand, type PlaybackMode, StreamMode } from "../../stores/vocabulary";
import { damPlaybackStateAtom } from "./playbackState";
import { serverNow } from "./serverClock";

export interface ManifestUrls {
  high: string;
  low: string;
}

/** Describes a buffered stream: a file or a buffered screenshare. Positions are seconds of the file. */
export interface DAMStreamData {
  roomId?: string;
  /** For a screenshare its stream id, or the room id on the forensic path. */
  assetId?: string;
  damType?: string;
  manifestUrls?: ManifestUrls;
  spriteUrl?: string | null;
  vttUrl?: string | null;
  thumbnailsM3u8Url?: string;
  /** As the service knows it; 0 or absent while unknown. */
  duration?: number;
  action?: PlaybackCommand;
  videoTime?: number;
  /** Server time of `videoTime`, in milliseconds. */
  updatedAt?: number;
  /**
   * Where a file that was still being uploaded had `videoTime` in its playlist. Nothing reads it: the playlists that
   * viewers play have the file's own times.
   */
  localPlaylistPosition?: number;
  isLooping?: boolean;
  mode?: PlaybackMode;
  drmConfig?: DrmConfig;
  drmProtected?: true;
  /** The URLs are those of the preview rendition. */
  isPreview?: boolean;
  /** The served playlist holds the whole file. */
  isVODMode?: true;
  /** A channel whose URLs name its end. */
  vodReady?: true;
  /** Stream id of a buffered screenshare. */
  publishStreamId?: string;
}

interface DAMClientEvents {
  streamUpdated: { fullUpdate: boolean; reason?: string };
  hasAudioChanged: boolean;
  disconnected: undefined;
}

/** A MediaPackage URL names the end of its time window once the channel is sealed. */
export const isClosedPlaylistUrl = (url: string | undefined): boolean => /[?&]end=/.test(url ?? "");

/**
 * Describes the stream of one buffered room. The stream record and the stream data are replaced on every change, so
 * views can compare them by identity. How the stream plays on this page is the playback engine's business.
 */
export class DAMClient extends LoggedEventEmitter<DAMClientEvents> {
  readonly id = crypto.randomUUID();
  readonly roomId: string;
  readonly roomDisplayName: string;

  private stream: StreamRecord | null;
  private damStreamData: DAMStreamData;
  private isProcessing = false;
  private readonly rendition: keyof ManifestUrls;

  constructor(data: DAMStreamData & { roomId: string }, displayName?: string, deviceType?: DeviceType) {
    super("DAMClient");
    this.roomId = data.roomId;
    this.roomDisplayName = displayName || `DAM: ${data.assetId?.slice(0, 8) ?? ""}`;
    this.rendition = deviceType === DeviceType.MOBILE ? "low" : "high";
    this.damStreamData = data;
    this.stream = {
      id: crypto.randomUUID(),
      roomId: this.roomId,
      feedId: -1,
      publisherId: this.roomId,
      publisherName: this.roomDisplayName,
      mediaStream: null,
      hasVideo: true,
      hasAudio: true,
      type: StreamMode.DAM,
      manifestUrl: data.manifestUrls?.[this.rendition],
    };
    this.deriveMpSealFromManifest();
  }

  /** Returns null after `disconnect`. */
  getStream(): StreamRecord | null {
    return this.stream;
  }

  getDAMStreamData(): Readonly<DAMStreamData> {
    return this.damStreamData;
  }

  getDuration(): number {
    return this.damStreamData.duration ?? 0;
  }

  /** True while the room's URLs are being refreshed; the player waits for them. */
  getIsProcessing(): boolean {
    return this.isProcessing;
  }

  setIsProcessing(isProcessing: boolean): void {
    if (this.isProcessing === isProcessing) return;
    this.isProcessing = isProcessing;
    this.emit("streamUpdated", { fullUpdate: false, reason: "processing" });
  }

  setHasAudio(hasAudio: boolean): void {
    if (!this.stream || this.stream.hasAudio === hasAudio) return;
    this.stream = { ...this.stream, hasAudio };
    this.emit("hasAudioChanged", hasAudio);
  }

  /** Merges `update` into the stream data. Another asset starts over, paused at 0. */
  updateStream(update: DAMStreamData, fullUpdate = false, reason?: string): void {
    const { manifestUrls, assetId } = update;
    const previous = this.damStreamData;
    const isAssetSwitch = Boolean(manifestUrls && assetId && assetId !== previous.assetId);
    if (manifestUrls && this.stream?.manifestUrl) {
      this.stream = { ...this.stream, manifestUrl: manifestUrls[this.rendition] };
    }
    this.damStreamData = {
      ...previous,
      ...definedFields(update, SOURCE_FIELDS),
      // An explicit undefined removes the protection.
      ...("drmConfig" in update && { drmConfig: update.drmConfig }),
      ...("drmProtected" in update && { drmProtected: update.drmProtected }),
      ...(isAssetSwitch ? startOfAsset(update) : definedFields(update, PLAYBACK_FIELDS)),
    };
    if (isAssetSwitch) this.setHasAudio(true);
    this.deriveMpSealFromManifest();
    this.emit("streamUpdated", { fullUpdate, reason });
  }

  get isVODMode(): boolean {
    return this.damStreamData.isVODMode === true;
  }

  // The next two are read from `damPlaybackStateAtom`. The client tells of no change of theirs: subscribe there.

  /** The asset that the player has loaded, which lags behind the client's during a source change. */
  get playerAssetId(): string | undefined {
    return this.playbackState?.playerAssetId;
  }

  /** The picture stands still although the room plays. */
  get framesStalled(): boolean {
    return this.playbackState?.framesStalled === true;
  }

  private get playbackState() {
    const state = sharedStore.get(damPlaybackStateAtom);
    return state?.roomId === this.roomId ? state : null;
  }

  /** The served playlist holds the whole file now. */
  noteComplete(): void {
    if (this.isVODMode) return;
    this.damStreamData = { ...this.damStreamData, isVODMode: true, localPlaylistPosition: undefined };
    this.emit("streamUpdated", { fullUpdate: false, reason: "complete" });
  }

  disconnect(): void {
    this.stream = null;
    this.damStreamData = {};
    this.emit("disconnected");
    this.removeAllListeners();
  }

  private deriveMpSealFromManifest(): void {
    const { damType, manifestUrls } = this.damStreamData;
    if (damType !== DamType.MEDIAPACKAGE || !isClosedPlaylistUrl(manifestUrls?.high)) return;
    this.damStreamData = { ...this.damStreamData, isVODMode: true, vodReady: true };
  }
}

const SOURCE_FIELDS = [
  "manifestUrls",
  "damType",
  "assetId",
  "spriteUrl",
  "vttUrl",
  "thumbnailsM3u8Url",
  "isPreview",
  "mode",
] as const;
const PLAYBACK_FIELDS = [
  "action",
  "videoTime",
  "updatedAt",
  "localPlaylistPosition",
  "duration",
  "isLooping",
] as const;

function definedFields(data: DAMStreamData, fields: readonly (keyof DAMStreamData)[]): DAMStreamData {
  return Object.fromEntries(
    fields.filter((name) => data[name] !== undefined).map((name) => [name, data[name]]),
  );
}

function startOfAsset({ duration, spriteUrl, vttUrl, thumbnailsM3u8Url }: DAMStreamData): DAMStreamData {
  return {
    action: PlaybackCommand.PAUSE,
    videoTime: 0,
    updatedAt: serverNow(),
    duration,
    spriteUrl,
    vttUrl,
    thumbnailsM3u8Url,
    localPlaylistPosition: undefined,
    isVODMode: undefined,
    vodReady: undefined,
  };
}

const SOURCE_GONE_EVENT = "dam-source-gone";

/** The player tells the room's connection that a stream's media have ended for good. */
export function announceSourceGone(roomId: string): void {
  window.dispatchEvent(new CustomEvent(SOURCE_GONE_EVENT, { detail: { roomId } }));
}

/** Returns the unsubscribe function. */
export const onSourceGone = (listener: (roomId: string) => void): (() => void) =>
  listen(window, { [SOURCE_GONE_EVENT]: (event) => listener((event as CustomEvent).detail.roomId) });

/** Follows a value of the client. `read` must return a primitive or one of the client's own objects. */
export function useDAMClientValue<Value>(client: DAMClient, read: (client: DAMClient) => Value): Value {
  const subscribe = useCallback(
    (onChange: () => void) => {
      client.on("streamUpdated", onChange);
      return () => client.off("streamUpdated", onChange);
    },
    [client],
  );
  return useSyncExternalStore(subscribe, () => read(client));
}

export const useDAMStreamData = (client: DAMClient): Readonly<DAMStreamData> =>
  useDAMClientValue(client, (current) => current.getDAMStreamData());
