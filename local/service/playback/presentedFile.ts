import type { DamMetadata } from "../../../web/realtime/events/files";
import type { PlaybackRecord } from "../../../web/realtime/events/playback";
import { PlaybackMode } from "../../../web/stores/vocabulary";
import { drmConfigOf } from "../drm/contentKeys";
import type { LocalFiles } from "../media/localFiles";
import type { Seat } from "../meeting/seats";

/** What the service knows of a file that can be presented. */
export interface PresentedFile {
  /** What viewers load. */
  media: DamMetadata;
  /** Nothing will be added to it any more. */
  sealed: boolean;
  /** The end of what exists so far, in seconds. */
  availableUntil?: number;
}

export interface FileRef {
  damType: string;
  assetId: string;
}

export type FindFile = (
  seat: Pick<Seat, "userId" | "drmEnabled" | "drmHardware">,
  file: FileRef,
) => PresentedFile | undefined;

export const findLocalFile =
  (localFiles: LocalFiles): FindFile =>
  ({ userId: ownerId, drmEnabled, drmHardware = false }, { damType, assetId }) => {
    const file = localFiles.findOf(ownerId, { damType, assetId });
    if (!file) return undefined;
    const folder = `${localFiles.urlOf(ownerId, assetId)}hls/`;
    const manifestUrl = `${folder}${drmEnabled ? "enc" : "clear"}/master.m3u8`;
    return {
      media: {
        assetId,
        damType,
        manifestUrls: { high: manifestUrl, low: manifestUrl },
        mode: file.playbackMode ?? PlaybackMode.REMUX,
        duration: file.duration,
        drmProtected: file.drmProtected,
        ...(drmEnabled && { drmConfig: drmConfigOf(drmHardware) }),
        // An upload with DRM makes no thumbnails.
        ...(!drmEnabled && !file.drmProtected && { thumbnailsM3u8Url: `${folder}thumbnails.m3u8` }),
      },
      sealed: file.isPrepared,
      availableUntil: file.isPrepared ? undefined : file.availableUntil,
    };
  };

/** The file as a viewer gets it. It agrees with the record, which the viewer receives separately. */
export function describeFile({ media }: PresentedFile, record: PlaybackRecord): DamMetadata {
  const { anchorPos, progressive, loop } = record;
  return {
    ...media,
    duration: record.duration,
    isLooping: loop,
    playbackState: {
      action: record.state === "playing" ? "play" : "pause",
      videoTime: anchorPos,
      updatedAt: record.anchorServerMs,
      isLooping: loop,
      ...(progressive &&
        !record.sealed && {
          localPlaylistPosition: progressive.localPos + (anchorPos - progressive.assetPos),
          progressiveAtServerMs: progressive.atServerMs,
        }),
    },
  };
}
