import * as z from "zod/mini";
import { optional } from "../../lib/schemaFields";

const file = { assetId: z.string(), damType: optional(z.string()) };
const playableFile = {
  ...file,
  /** Seconds. */
  duration: optional(z.number()),
  drmProtected: optional(z.boolean()),
  mediaPackageChannelId: optional(z.string()),
};

const LicenseServer = z.looseObject({ licenseUrl: z.string() });

export const DrmConfig = z.looseObject({
  widevine: optional(LicenseServer),
  fairplay: optional(z.extend(LicenseServer, { certificateUrl: z.string() })),
  playready: optional(LicenseServer),
  hardwareDrm: optional(z.boolean()),
});

/** Describes a presented file. Stream lists carry only `assetId` and `damType`. */
export const DamMetadata = z.looseObject({
  ...file,
  manifestUrls: optional(z.object({ high: z.string(), low: z.string() })),
  /** The player doesn't start without it. */
  mode: optional(z.enum(["remux", "direct-playback"])),
  /** Seconds; absent or 0 while unknown. */
  duration: optional(z.number()),
  isLooping: optional(z.boolean()),
  previewManifestUrl: optional(z.string()),
  fairplayManifestUrl: optional(z.string()),
  playreadyManifestUrl: optional(z.string()),
  drmConfig: optional(DrmConfig),
  drmProtected: optional(z.boolean()),
  spriteUrl: optional(z.string()),
  vttUrl: optional(z.string()),
  thumbnailsM3u8Url: optional(z.string()),
  playbackState: optional(
    z.looseObject({
      action: optional(z.enum(["play", "pause", "seek", "forward", "backward"])),
      videoTime: optional(z.number()),
      /** Server time of `videoTime`, in milliseconds. */
      updatedAt: optional(z.number()),
      isLooping: optional(z.boolean()),
      /** Where `videoTime` lies in the playlist of a file that is still being uploaded. */
      localPlaylistPosition: optional(z.number()),
      progressiveAtServerMs: optional(z.number()),
    }),
  ),
});

export type DrmConfig = z.output<typeof DrmConfig>;
export type DamMetadata = z.output<typeof DamMetadata>;

export const DamPrepareRequest = z.object({
  damType: z.string(),
  assetId: z.string().check(z.minLength(1)),
  /** Where the provider serves the file. */
  originalUrl: z.string(),
  fileName: z.string().check(z.minLength(1)),
  thumbnailUrl: z.nullish(z.string()),
  createdAt: z.nullish(z.string()),
  organizationId: z.nullish(z.string()),
  useMediaPackage: z.boolean(),
  useDrm: z.boolean(),
});
export type DamPrepareRequest = z.output<typeof DamPrepareRequest>;

const DamPlaybackReady = z.looseObject(playableFile);
export type DamPlaybackReady = z.output<typeof DamPlaybackReady>;

const DamPrepareComplete = z.looseObject({
  ...playableFile,
  isCustomerBucket: optional(z.boolean()),
  mode: optional(z.string()),
});
export type DamPrepareComplete = z.output<typeof DamPrepareComplete>;

const DamPrepareError = z.looseObject({ ...file, error: optional(z.string()) });
export type DamPrepareError = z.output<typeof DamPrepareError>;

const DamFileRemoved = z.looseObject(file);
export type DamFileRemoved = z.output<typeof DamFileRemoved>;

/** What becomes of the files that people uploaded or had prepared. */
export const fileEvents = {
  toService: {
    /** Fetch a file from its provider and turn it into what viewers play. */
    "dam-file-prepare": DamPrepareRequest,
  },
  toPage: {
    /** A MediaPackage channel of this user was completed. */
    "mp-channels-changed": z.unknown(),
    "dam-transcode-progress": z.looseObject({
      ...file,
      percentage: z.number(),
      phase: optional(z.string()),
    }),
    "dam-playback-ready": DamPlaybackReady,
    "dam-prepare-complete": DamPrepareComplete,
    "dam-prepare-error": DamPrepareError,
    "dam-file-removed": DamFileRemoved,
    "dam-sprites-ready": z.looseObject({
      assetId: z.string(),
      spriteUrl: optional(z.string()),
      vttUrl: optional(z.string()),
    }),
  },
};
