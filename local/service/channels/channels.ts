/*
 * Keeps a table of video channels, each with an owner, a folder of pushed segments and the last
 * playlist that was accepted. A channel begins in `claim`, gets its segments through URLs from
 * `presign`, then its playlists through `ingestPlaylist`, and ends in `release`, which drops its
 * row, key and folder. Later writes to a row go through `update`, which reads it anew, so a
 * `Channel` that a caller holds is a snapshot and may be outdated. `probe` and the media entry
 * count only segments that `served` lets through.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { isDrmMediaPackageAsset } from "../../../web/analytics/drmAssets";
import type { ChannelProbe, MediaPackageChannel } from "../../../web/api/mediaPackageApi";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../web/stores/uploadQueueState";
import { DamType, PlaybackMode } from "../../../web/stores/vocabulary";
import { notFound, Refusal } from "../core/refusal";
import { drmConfigOf } from "../drm/contentKeys";
import { isFileOf, type Workplace } from "../media/localFiles";
import type { Service } from "../service";
import { type PushedPlaylist, parsePushedPlaylist, totalSeconds } from "./egress";

/**
 * Signed into each upload URL as the upper limit for one object, segment or thumbnail.
 */
const MAX_OBJECT_BYTES = 20_000_000;
const DEFAULT_SEGMENT_SECONDS = 6;
/**
 * Applies to protected channels only, counted from `configuredAt`, unless the owner's faults name
 * another delay.
 */
const ARMING_MS = 500;
/** Nothing buffers for this long: the page that filled the channel has ended without releasing it. */
const ABANDONED_AFTER_MS = 12 * 3_600_000;

export interface Channel extends Workplace {
  channelId: string;
  ownerId: string;
  /**
   * "ready" closes the timeline: the playback URL gets an end, and the duration comes from the
   * segments instead of `metadataDuration`.
   */
  status: "ingesting" | "ready";
  segmentSeconds: number;
  /** "cloud" when the service itself fills it; absent when the owner's page does. */
  source?: string;
  /** When the endpoint was made or last resized. */
  configuredAt: number;
  /** When its page last wrote to it. */
  touchedAt: number;
  fileId?: string;
  fileName?: string;
  thumbnailUrl?: string;
  metadataDuration?: number;
  /**
   * Until this is set, `served` yields nothing, even if a playlist has been accepted.
   */
  hasMaster?: boolean;
  /**
   * Replaced as a whole by each accepted push, never extended.
   */
  playlist?: PushedPlaylist;
}

/**
 * Kept by owner id, so a fault affects all channels of that owner.
 */
export interface ChannelFaults {
  /** How long a protected endpoint takes to arm. */
  armingMs?: number | "never";
  /** Closing the playlist loses its last segment. */
  shortEnd?: "once" | "always";
}

interface ChannelsDeps extends Pick<Service, "tables" | "bucket" | "contentKeys" | "files" | "origin"> {
  /** Below the bucket's root. */
  folder: string;
}

export type Channels = ReturnType<typeof openChannels>;

export const egressPathOf = (channelId: string) => `/out/v1/${channelId}/`;

/** Stands in for the packager: each channel serves the segments and the playlist that were pushed into it. */
export function openChannels({ tables, bucket, contentKeys, files, folder, origin }: ChannelsDeps) {
  const table = tables.table<Channel>("channels");
  const faults = new Map<string, ChannelFaults>();
  // Without a name this is the channel's own folder, the one that `release` deletes.
  const fileOf = ({ channelId }: Channel, name = "") => join(folder, channelId, name);
  const assetOf = ({ ownerId, channelId }: Channel) => ({ ownerId, assetId: channelId });
  const listOf = (ownerId: string) => table.values().filter((channel) => channel.ownerId === ownerId);

  // Lays the patch over the stored row, not over the `channel` passed in, so an old snapshot can't
  // undo what was written since. A released channel stays released: writing the row without this
  // check would bring it back.
  function update(channel: Channel, patch: Partial<Channel>): void {
    // It may have been released while the request's body was read.
    const current = table.get(channel.channelId);
    if (!current) return;
    // `touchedAt` comes last, so no patch can override it. Each update thereby restarts the time
    // after which `claim` may regard the channel as abandoned.
    table.set(channel.channelId, { ...current, ...patch, touchedAt: Date.now() });
    files.noteChange(channel.ownerId);
  }

  // A clear channel is armed at once. A protected one configured at 10,000 ms arms at 10,500 ms
  // with the default delay.
  function isArmed({ channelId, ownerId, configuredAt }: Channel): boolean {
    const { armingMs = ARMING_MS } = faults.get(ownerId) ?? {};
    return (
      !isDrmMediaPackageAsset(channelId) || (armingMs !== "never" && Date.now() >= configuredAt + armingMs)
    );
  }

  const served = (channel: Channel) => (channel.hasMaster && isArmed(channel) ? channel.playlist : undefined);

  function describe(channel: Channel): MediaPackageChannel {
    const { channelId, fileId, fileName, status, thumbnailUrl, metadataDuration, playlist } = channel;
    const url = new URL(`${egressPathOf(channelId)}index.m3u8`, origin());
    if (playlist) {
      // Three segments of 6 s pushed from 12:00:00 end at 12:00:18. That end goes into the URL
      // only once the channel is ready, as it still moves before.
      const endMs = playlist.startMs + totalSeconds(playlist.segments) * 1000;
      url.searchParams.set("start", new Date(playlist.startMs).toISOString());
      if (status === "ready") url.searchParams.set("end", new Date(endMs).toISOString());
    }
    return {
      channelId,
      fileId,
      fileName,
      source: channel.source ?? "local",
      status,
      thumbnailUrl,
      metadataDuration,
      segmentDurationSeconds: channel.segmentSeconds,
      directPlaybackUrl: url.href,
      cloudfrontPlaybackUrl: url.href,
      directPreviewUrl: url.href,
    };
  }

  files.addKind(({ userId, organizationId, drmHardware = false }, { damType, assetId }) => {
    const channel = damType === DamType.MEDIAPACKAGE ? table.get(assetId) : undefined;
    // Also covers an asset of another kind or an unknown id: `channel` is then undefined, and so
    // is its owner.
    if (channel?.ownerId !== userId) return undefined;
    if (organizationId !== undefined && !isFileOf(channel, organizationId)) return undefined;
    const { directPlaybackUrl: url = "" } = describe(channel);
    // While a 60 s film is converted and three segments of 2 s are served, the duration is 60 and
    // `availableUntil` is 6. Once sealed, the duration is the sum of the served segments and
    // `availableUntil` is dropped.
    const servedSeconds = totalSeconds(served(channel)?.segments ?? []);
    const sealed = channel.status === "ready";
    const isProtected = isDrmMediaPackageAsset(assetId);
    return {
      media: {
        assetId,
        damType,
        manifestUrls: { high: url, low: url },
        mode: PlaybackMode.REMUX,
        duration: sealed ? servedSeconds : channel.metadataDuration,
        drmProtected: isProtected,
        ...(isProtected && { drmConfig: drmConfigOf(drmHardware) }),
      },
      mediaPath: egressPathOf(assetId),
      sealed,
      availableUntil: sealed ? undefined : servedSeconds,
    };
  });

  return {
    faults,
    fileOf,
    listOf,
    update,
    served,
    describe,
    find: (channelId: string) => table.get(channelId),
    /** Undefined for a clear channel. */
    keyOf: (channel: Channel) => contentKeys.find(assetOf(channel)),

    /** Somebody else's channel is as unknown as one that doesn't exist. */
    owned(ownerId: string, channelId: string): Channel {
      const channel = table.get(channelId);
      if (channel?.ownerId !== ownerId) throw notFound("There is no such channel.");
      return channel;
    },

    // The limit counts per owner and organization; a wish without an organization is measured
    // against the channels that have none either. Call this on the returned object, since it
    // reaches `release` through `this`.
    claim(
      ownerId: string,
      wish: Pick<Channel, "fileName" | "thumbnailUrl" | "source" | "organizationId"> & {
        isDrmEnabled?: boolean;
        segmentSeconds?: number;
      },
    ): Channel {
      const held = listOf(ownerId).filter(({ organizationId }) => organizationId === wish.organizationId);
      if (held.length >= MEDIA_PACKAGE_FILE_LIMIT) {
        const isAbandoned = ({ status, touchedAt }: Channel) =>
          status === "ingesting" && Date.now() - touchedAt > ABANDONED_AFTER_MS;
        const abandoned = held.find(isAbandoned);
        if (!abandoned) throw new Refusal(409, "channel_limit", "All of your channels are in use.");
        // Not awaited, yet the place is free at once: `release` deletes the row before its first
        // await, and only the removal of the folder goes on behind.
        void this.release(abandoned);
      }
      const { isDrmEnabled, segmentSeconds = DEFAULT_SEGMENT_SECONDS, ...file } = wish;
      // Later checks for protection are given nothing but this id, so the mark has to be part of
      // it.
      const channelId = `mp-${isDrmEnabled ? "drm-" : ""}${randomUUID()}`;
      const channel: Channel = {
        ...file,
        channelId,
        ownerId,
        segmentSeconds,
        status: "ingesting",
        configuredAt: Date.now(),
        touchedAt: Date.now(),
      };
      table.set(channelId, channel);
      if (isDrmEnabled) contentKeys.ensure(assetOf(channel));
      return channel;
    },

    // The row goes first, so that requests still running find no channel while the folder is being
    // deleted. `force` accepts a missing folder, which lets `presign` release a second time.
    async release(channel: Channel): Promise<void> {
      table.delete(channel.channelId);
      contentKeys.remove(assetOf(channel));
      await rm(fileOf(channel), { recursive: true, force: true, maxRetries: 3 });
    },

    async presign(channel: Channel, name: string): Promise<string> {
      // Any name that doesn't end in .ts is signed as a JPEG.
      const contentType = name.endsWith(".ts") ? "video/MP2T" : "image/jpeg";
      const url = await bucket.presign(fileOf(channel, name), { contentType, maxBytes: MAX_OBJECT_BYTES });
      // Signing makes the folder, which must not outlive a release that ran meanwhile.
      if (!table.get(channel.channelId)) await this.release(channel);
      return url;
    },

    // Segments must be pushed before the playlist that names them. A refused playlist leaves the
    // previous one in place.
    ingestPlaylist(channel: Channel, text: string): void {
      const playlist = parsePushedPlaylist(text);
      const missing = playlist?.segments.find(({ name }) => !existsSync(fileOf(channel, name)));
      if (!playlist || missing) {
        const why = missing ? `${missing.name} was not pushed.` : "This is no dated media playlist.";
        throw new Refusal(400, "invalid_playlist", why);
      }
      const fault = faults.get(channel.ownerId);
      // The playlist was parsed just now, so shortening it touches no stored one. It still counts
      // as closed; "once" then clears itself in the shared fault object.
      if (playlist.isClosed && fault?.shortEnd) {
        playlist.segments.pop();
        if (fault.shortEnd === "once") fault.shortEnd = undefined;
      }
      update(channel, { playlist });
    },

    probe(channel: Channel): ChannelProbe {
      const { segments = [], isClosed = false } = served(channel) ?? {};
      // An armed protected endpoint serves a slate until the first push: that is how the page learns of it.
      const slates = isDrmMediaPackageAsset(channel.channelId) && isArmed(channel) ? 1 : 0;
      // With no segment served, an armed protected channel reports one segment, `ready` and a
      // duration of 0. A clear one reports none and isn't ready.
      const segmentCount = segments.length || slates;
      const ready = segmentCount > 0;
      const duration = totalSeconds(segments);
      return {
        ready,
        status: channel.status,
        duration,
        segmentCount,
        hasEndList: isClosed,
        outOfSpec: false,
      };
    },
  };
}
