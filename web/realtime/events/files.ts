import { z } from "zod";

const file = { assetId: z.string(), damType: z.string().nullish() };
const playableFile = {
  ...file,
  /** Seconds. */
  duration: z.number().nullish(),
  drmProtected: z.boolean().nullish(),
  mediaPackageChannelId: z.string().nullish(),
};

const LicenseServer = z.looseObject({ licenseUrl: z.string() });

export const DrmConfig = z.looseObject({
  widevine: LicenseServer.nullish(),
  fairplay: LicenseServer.extend({ certificateUrl: z.string() }).nullish(),
  playready: LicenseServer.nullish(),
  hardwareDrm: z.boolean().nullish(),
});

/** Describes a presented file. Stream lists carry only `assetId` and `damType`. */
export const DamMetadata = z.looseObject({
  ...file,
  manifestUrls: z.object({ high: z.string(), low: z.string() }).nullish(),
  /** The player doesn't start without it. */
  mode: z.enum(["remux", "direct-playback"]).nullish(),
  /** Seconds; absent or 0 while unknown. */
  duration: z.number().nullish(),
  isLooping: z.boolean().nullish(),
  previewManifestUrl: z.string().nullish(),
  fairplayManifestUrl: z.string().nullish(),
  playreadyManifestUrl: z.string().nullish(),
  drmConfig: DrmConfig.nullish(),
  drmProtected: z.boolean().nullish(),
  spriteUrl: z.string().nullish(),
  vttUrl: z.string().nullish(),
  thumbnailsM3u8Url: z.string().nullish(),
  playbackState: z
    .looseObject({
      action: z.enum(["play", "pause", "seek", "forward", "backward"]).nullish(),
      videoTime: z.number().nullish(),
      /** Server time of `videoTime`, in milliseconds. */
      updatedAt: z.number().nullish(),
      isLooping: z.boolean().nullish(),
      /** Where `videoTime` lies in the playlist of a file that is still being uploaded. */
      localPlaylistPosition: z.number().nullish(),
      progressiveAtServerMs: z.number().nullish(),
    })
    .nullish(),
});

export type DrmConfig = z.infer<typeof DrmConfig>;
export type DamMetadata = z.infer<typeof DamMetadata>;

export const DamPrepareRequest = z.object({
  damType: z.string(),
  assetId: z.string().min(1),
  /** Where the provider serves the file. */
  originalUrl: z.string(),
  fileName: z.string().min(1),
  thumbnailUrl: z.string().nullish(),
  createdAt: z.string().nullish(),
  organizationId: z.string().nullish(),
  useMediaPackage: z.boolean(),
  useDrm: z.boolean(),
});
export type DamPrepareRequest = z.infer<typeof DamPrepareRequest>;

/** What becomes of the files that people uploaded or had prepared. */
export const fileEvents = {
  toService: {
    /** Fetch a file from its provider and turn it into what viewers play. */
    "dam-file-prepare": DamPrepareRequest,
  },
  toPage: {
    /** A MediaPackage channel of this user was completed. */
    "mp-channels-changed": z.unknown(),
    "dam-transcode-progress": z.looseObject({ ...file, percentage: z.number(), phase: z.string().nullish() }),
    "dam-playback-ready": z.looseObject(playableFile),
    "dam-prepare-complete": z.looseObject({
      ...playableFile,
      isCustomerBucket: z.boolean().nullish(),
      mode: z.string().nullish(),
    }),
    "dam-prepare-error": z.looseObject({ ...file, error: z.string().nullish() }),
    "dam-file-removed": z.looseObject(file),
    "dam-sprites-ready": z.looseObject({ assetId: z.string(), spriteUrl: z.string(), vttUrl: z.string() }),
  },
};
