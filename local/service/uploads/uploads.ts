import { existsSync, statSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { HlsUploadResult } from "../../../web/api/completeHlsUpload";
import type {
  DrmKeyGrant,
  HlsPlanResult,
  HlsSegmentsConfirmation,
  HlsSegmentsResult,
  HlsUploadPlan,
  PresignedUrls,
} from "../../../web/api/damApi";
import { decodeIndexRanges, encodeIndexRanges } from "../../../web/lib/indexRanges";
import { DamType, PlaybackMode } from "../../../web/stores/vocabulary";
import { hlsKeyTag, withKeyTag } from "../../media/commonEncryption";
import { notFound, Refusal } from "../core/refusal";
import { encryptObject } from "../drm/contentKeys";
import { type CustomerBucket, WHOLE_FILM } from "../media/localFiles";
import type { Service } from "../service";
import { availableUntil, buildMediaPlaylist, type UploadPlan } from "./mediaPlaylist";

/** A page that has been silent for longer than its own stall watchdog allows is gone. */
const ABANDONED_AFTER_MS = 240_000;

const CONTENT_TYPES: readonly [name: RegExp, contentType: string][] = [
  [/^((clear|enc)\/master|thumbnails)\.m3u8$/, "application/vnd.apple.mpegurl"],
  [/^clear\/(init\.mp4|segment_\d{1,6}\.m4s)$/, "video/mp4"],
  [/^thumbnails\/thumb\d{1,6}\.jpg$/, "image/jpeg"],
];
const INIT = "clear/init.mp4";
const segmentName = (index: number) => `clear/segment_${index}.m4s`;

export interface Asset {
  ownerId: string;
  assetId: string;
}

/** Fixed by the first request: an upload never moves between buckets, or workspaces. */
interface Place {
  /** The provider that the service itself prepares the file from; absent for a page's upload. */
  damType?: DamType;
  bucket?: CustomerBucket;
  organizationId?: string | null;
}

interface Upload extends Asset, Place {
  fileName?: string;
  plan?: UploadPlan;
  /** Range lists of segment indices. */
  confirmed: string;
  encrypted: string;
  /** The segment from which the page currently uploads. */
  anchor: number;
  isProtected: boolean;
  isSealed: boolean;
  activeAt: number;
}

interface FileFacts {
  duration: number;
  fileName: string;
  fileSize: number;
}

type UploadsDeps = Pick<Service, "tables" | "bucket" | "localFiles" | "channel" | "contentKeys">;

/** The service's side of a progressive upload. It trusts the bucket's contents, not the page's word. */
export function openUploads({ tables, bucket, localFiles, channel, contentKeys }: UploadsDeps) {
  const table = tables.table<Upload>("uploads");
  const encrypting = new Map<string, Promise<void>>();
  const settings = { encryptionDelayMs: 0, unavailableConfirmations: 0 };

  const keyOf = ({ ownerId, assetId }: Asset) => `${ownerId} ${assetId}`;
  const indicesOf = (ranges: string) => new Set(decodeIndexRanges(ranges));
  const folderOf = (upload: Upload) => localFiles.folderOf(upload.ownerId, upload.assetId, upload.bucket);
  const fileOf = (upload: Upload, name: string) => join(folderOf(upload), "hls", name);
  const urlOf = (upload: Upload, name: string) =>
    `${localFiles.urlOf(upload.ownerId, upload.assetId, upload.bucket)}hls/${name}`;

  function get(asset: Asset): Upload {
    const upload = table.get(keyOf(asset));
    if (!upload) throw notFound("There is no such upload.");
    return upload;
  }

  function planned(asset: Asset): Upload & { plan: UploadPlan } {
    const upload = table.get(keyOf(asset));
    if (!upload?.plan) throw new Refusal(409, "not_verified", "This upload has no plan.");
    return { ...upload, plan: upload.plan };
  }

  function update(asset: Asset, change: Partial<Upload>): Upload {
    const upload = { ...get(asset), ...change, activeAt: Date.now() };
    table.set(keyOf(asset), upload);
    const file = localFiles.find(asset.ownerId, asset.assetId);
    if (file && !file.isPrepared) {
      const until = playableUntil(upload);
      if (until !== file.availableUntil) {
        localFiles.put(asset.ownerId, { ...file, availableUntil: until }, upload.bucket);
      }
    }
    return upload;
  }

  function playableUntil({ plan, isProtected, encrypted, confirmed, anchor }: Upload) {
    return plan && availableUntil(plan, indicesOf(isProtected ? encrypted : confirmed), anchor);
  }

  /** Callers of the same object share one job. */
  function encrypt(upload: Upload, name: string): Promise<void> {
    const target = fileOf(upload, name.replace("clear/", "enc/"));
    const job =
      encrypting.get(target) ??
      (async () => {
        await sleep(settings.encryptionDelayMs, undefined, { ref: false });
        const key = contentKeys.find(upload);
        if (!key) throw notFound("The upload was removed.");
        await encryptObject(fileOf(upload, ""), basename(name), key);
        const index = /segment_(\d+)/.exec(name)?.[1];
        if (index === undefined) return;
        update(upload, { encrypted: encodeIndexRanges(indicesOf(`${get(upload).encrypted},${index}`)) });
      })().finally(() => encrypting.delete(target));
    encrypting.set(target, job);
    return job;
  }

  /** Encrypts what no notification named. */
  async function encryptRest(upload: Upload): Promise<void> {
    const encrypted = indicesOf(upload.encrypted);
    const names = decodeIndexRanges(upload.confirmed).flatMap((index) =>
      encrypted.has(index) ? [] : [segmentName(index)],
    );
    if (!existsSync(fileOf(upload, "enc/init.mp4"))) names.unshift(INIT);
    // A few at a time: each job holds its segment in memory, twice.
    while (names.length > 0) await Promise.all(names.splice(0, 8).map((name) => encrypt(upload, name)));
  }

  function rejectionOf(
    upload: Upload,
    { index, durationSec, bytes }: HlsSegmentsConfirmation["segments"][0],
  ) {
    if (upload.plan?.segmentDurations[index] === undefined) return "not_planned";
    if (!(durationSec > 0)) return "invalid_duration";
    if (!existsSync(fileOf(upload, INIT))) return "init_missing";
    const stored = statSync(fileOf(upload, segmentName(index)), { throwIfNoEntry: false });
    if (!stored) return "object_missing";
    return stored.size === bytes ? undefined : "size_mismatch";
  }

  /** Lists the file for its owner, and tells them. */
  function listFile(
    upload: Upload,
    facts: FileFacts & { wasSealed: boolean; playbackMode: PlaybackMode },
  ): HlsUploadResult {
    const { ownerId, assetId } = upload;
    const { wasSealed, playbackMode } = facts;
    const poster = "thumbnails/thumb0.jpg";
    const isCustomerBucket = upload.bucket !== undefined;
    const { duration } = facts;
    const former = localFiles.find(ownerId, assetId);
    localFiles.put(
      ownerId,
      {
        s3Key: assetId,
        damType: upload.damType,
        organizationId: upload.organizationId,
        name: facts.fileName,
        size: facts.fileSize,
        duration,
        // Its day begins when it is whole.
        uploadedAt: upload.isSealed && !facts.wasSealed ? Date.now() : (former?.uploadedAt ?? Date.now()),
        isPrepared: upload.isSealed,
        transcodingStatus: upload.isSealed ? "completed" : "processing",
        availableUntil: upload.isSealed ? undefined : playableUntil(upload),
        thumbnailUrl: existsSync(fileOf(upload, poster)) ? urlOf(upload, poster) : null,
        drmProtected: upload.isProtected,
        playbackMode,
        isCustomerBucket,
      },
      upload.bucket,
    );
    const { damType = DamType.LOCAL, isProtected: drmProtected } = upload;
    const file = { assetId, damType, duration, drmProtected };
    if (!former) channel.sendTo(ownerId, "dam-playback-ready", file);
    if (upload.isSealed && !wasSealed) {
      channel.sendTo(ownerId, "dam-prepare-complete", { ...file, isCustomerBucket, mode: playbackMode });
    }
    return { s3Key: assetId, isCustomerBucket, playbackMode };
  }

  /** Deletes an upload, or a file that was added without one, with all its objects. */
  async function discard(asset: Asset): Promise<void> {
    const { ownerId, assetId } = asset;
    const upload = table.get(keyOf(asset));
    table.delete(keyOf(asset));
    contentKeys.remove(asset);
    if (upload && !localFiles.find(ownerId, assetId)) {
      await rm(folderOf(upload), { recursive: true, force: true, maxRetries: 3 });
    } else {
      await localFiles.remove(ownerId, assetId);
    }
  }

  /** The same, and tells its owner. */
  async function remove(asset: Asset): Promise<void> {
    const { damType = DamType.LOCAL } = table.get(keyOf(asset)) ?? {};
    await discard(asset);
    channel.sendTo(asset.ownerId, "dam-file-removed", { assetId: asset.assetId, damType });
  }

  return {
    settings,
    discard,
    remove,
    fileOf: (asset: Asset, name: string) => fileOf(get(asset), name),

    has: (asset: Asset) => table.get(keyOf(asset)) !== undefined,
    /** Settles once every confirmed segment can be played from the encrypted copy. */
    encryptConfirmed: (asset: Asset) => encryptRest(get(asset)),
    /** A person's own uploads. */
    list: (ownerId: string): Upload[] =>
      table.values().filter((upload) => upload.ownerId === ownerId && !upload.damType),

    /** Registers an upload unless it exists. */
    begin(asset: Asset, place: Place): void {
      if (table.get(keyOf(asset))) return;
      if (localFiles.find(asset.ownerId, asset.assetId)) {
        throw new Refusal(409, "asset_exists", "A file with this id exists.");
      }
      table.set(keyOf(asset), {
        ...asset,
        ...place,
        confirmed: "",
        encrypted: "",
        anchor: 0,
        isProtected: false,
        isSealed: false,
        activeAt: Date.now(),
      });
    },

    /** Names that are not part of an upload get no URL. */
    async presign(asset: Asset, names: string[]): Promise<PresignedUrls> {
      const upload = update(asset, {});
      const urls: PresignedUrls = {};
      for (const name of names) {
        const contentType = CONTENT_TYPES.find(([pattern]) => pattern.test(name))?.[1];
        if (!contentType) continue;
        const uploadUrl = await bucket.presign(fileOf(upload, name), { contentType });
        urls[name] = { uploadUrl, fileUrl: urlOf(upload, name) };
      }
      return urls;
    },

    plan(asset: Asset, wish: UploadPlan & Pick<HlsUploadPlan, "fileName">): HlsPlanResult {
      const { fileName, segmentDurations, firstStartTime, pdtAnchorEpochMs } = wish;
      const { plan: kept, confirmed, isSealed } = get(asset);
      if (!kept || confirmed === "") {
        update(asset, { fileName, plan: { segmentDurations, firstStartTime, pdtAnchorEpochMs } });
      } else if (
        kept.firstStartTime !== firstStartTime ||
        `${kept.segmentDurations}` !== `${segmentDurations}`
      ) {
        throw new Refusal(409, "plan_locked", "Segments of another plan are confirmed.", {
          plan: { segmentDurations: kept.segmentDurations, firstStartTime: kept.firstStartTime },
        });
      }
      return { confirmed, sealed: isSealed };
    },

    confirm(asset: Asset, { segments, anchor }: Omit<HlsSegmentsConfirmation, "assetId">): HlsSegmentsResult {
      const upload = planned(asset);
      const isUnavailable = segments.length > 0 && settings.unavailableConfirmations > 0;
      if (isUnavailable) settings.unavailableConfirmations -= 1;
      const confirmed = indicesOf(upload.confirmed);
      const rejected: HlsSegmentsResult["rejected"] = [];
      for (const segment of segments) {
        const reason = isUnavailable ? "storage_unavailable" : rejectionOf(upload, segment);
        if (reason) rejected.push({ index: segment.index, reason });
        else confirmed.add(segment.index);
      }
      update(asset, { confirmed: encodeIndexRanges(confirmed), anchor: anchor ?? upload.anchor });
      return { rejected };
    },

    /** The first call lists the file as playable; a call with every segment confirmed seals it. */
    async complete(asset: Asset, facts: FileFacts) {
      let upload: Upload = planned(asset);
      const isWhole = indicesOf(upload.confirmed).size === upload.plan?.segmentDurations.length;
      if (isWhole && !existsSync(fileOf(upload, INIT))) {
        throw new Refusal(409, "init_missing", "The init segment is not in the bucket.");
      }
      if (isWhole && upload.isProtected) await encryptRest(upload);
      const wasSealed = get(asset).isSealed;
      upload = update(asset, { isSealed: isWhole || wasSealed });
      return listFile(upload, { ...facts, wasSealed, playbackMode: PlaybackMode.REMUX });
    },

    /** Keeps a film as it is: viewers play the file itself, without segments. */
    async storeWhole(asset: Asset, source: string, facts: FileFacts): Promise<void> {
      const target = fileOf(get(asset), WHOLE_FILM);
      await mkdir(dirname(target), { recursive: true });
      await copyFile(source, target);
      const upload = update(asset, { isSealed: true });
      listFile(upload, { ...facts, wasSealed: false, playbackMode: PlaybackMode.DIRECT });
    },

    mintKey(asset: Asset): DrmKeyGrant {
      update(asset, { isProtected: true });
      const media = Buffer.from(hlsKeyTag(contentKeys.ensure(asset))).toString("base64");
      return { eligible: true, hlsSignaling: { widevine: { media } }, encryptVia: "notify" };
    },

    /** Starts encrypting the named objects. One that fails is tried again when the upload completes. */
    notifyEncrypt(asset: Asset, names: string[]): void {
      const upload = get(asset);
      const isMedia = (name: string) => /^clear\/(init\.mp4|segment_\d+\.m4s)$/.test(name);
      if (!upload.isProtected || !names.every(isMedia)) {
        throw new Refusal(400, "invalid_request", "These objects can't be encrypted.");
      }
      for (const name of names) encrypt(upload, name).catch(() => {});
    },

    isEncrypted(asset: Asset, index: number): boolean {
      const upload = get(asset);
      return indicesOf(upload.encrypted).has(index) && existsSync(fileOf(upload, "enc/init.mp4"));
    },

    /** The media playlist at a path below the asset's folder; undefined for any other path. */
    playlistAt(asset: Asset, path: string): string | undefined {
      const upload = table.get(keyOf(asset));
      if (!upload?.plan) return undefined;
      if (path === "hls/clear/stream.m3u8")
        return buildMediaPlaylist(upload.plan, indicesOf(upload.confirmed));
      const key = path === "hls/enc/stream.m3u8" ? contentKeys.find(asset) : undefined;
      return key && withKeyTag(buildMediaPlaylist(upload.plan, indicesOf(upload.encrypted)), key);
    },

    /** What is known of a file name. An abandoned upload must not keep its file from being added again. */
    check(ownerId: string, fileName: string): { exists: boolean; transcodingStatus: string | null } {
      const statuses = localFiles
        .listOf(ownerId)
        .filter(({ name }) => name === fileName)
        .map(({ s3Key, isPrepared }) => {
          if (isPrepared) return "completed";
          const activeAt = table.get(keyOf({ ownerId, assetId: s3Key }))?.activeAt ?? 0;
          return Date.now() - activeAt < ABANDONED_AFTER_MS ? "processing" : "failed";
        });
      const transcodingStatus = statuses.includes("processing") ? "processing" : (statuses.at(-1) ?? null);
      return { exists: statuses.length > 0, transcodingStatus };
    },
  };
}

export type Uploads = ReturnType<typeof openUploads>;
