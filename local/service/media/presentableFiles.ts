import type { DamMetadata } from "../../../web/realtime/events/files";
import { PlaybackMode } from "../../../web/stores/vocabulary";
import { notifyAll } from "../core/listeners";
import { drmConfigOf } from "../drm/contentKeys";
import { entryOf, isFileOf, type LocalFiles } from "./localFiles";

/** What the service knows of a file that can be presented. */
export interface PresentableFile {
  /** What viewers load. */
  media: DamMetadata;
  /** The beginning of the paths that viewers may load. */
  mediaPath: string;
  /** Nothing will be added to it any more. */
  sealed: boolean;
  /** The end of what exists so far, in seconds. */
  availableUntil?: number;
}

export interface FileRef {
  damType: string;
  assetId: string;
}

/** Who presents the file, and how it is protected. */
export interface FilePresentation {
  userId: string;
  /** For which it is presented; null for the personal workspace. Absent for a preview. */
  organizationId?: string | null;
  drmEnabled?: boolean;
  drmHardware?: boolean;
}

export type FindFile = (presentation: FilePresentation, file: FileRef) => PresentableFile | undefined;

export type PresentableFiles = ReturnType<typeof openPresentableFiles>;

/** The files that people can present, of every kind of storage. Each kind adds how its files are found. */
export function openPresentableFiles() {
  const kinds: FindFile[] = [];
  const listeners: ((ownerId: string) => void)[] = [];
  return {
    addKind: (find: FindFile) => void kinds.push(find),
    find(presentation: FilePresentation, file: FileRef): PresentableFile | undefined {
      for (const find of kinds) {
        const found = find(presentation, file);
        if (found) return found;
      }
      return undefined;
    },
    /** A file of this person has grown, or is complete. */
    noteChange: (ownerId: string) => notifyAll(listeners, ownerId),
    onChange: (listener: (ownerId: string) => void) => void listeners.push(listener),
  };
}

export const findLocalFile =
  (localFiles: LocalFiles): FindFile =>
  ({ userId: ownerId, organizationId, drmEnabled, drmHardware = false }, { damType, assetId }) => {
    const file = localFiles.findOf(ownerId, { damType, assetId });
    if (!file || (organizationId !== undefined && !isFileOf(file, organizationId))) return undefined;
    const folder = `${localFiles.urlOf(ownerId, assetId)}hls/`;
    const manifestUrl = `${folder}${entryOf(file, drmEnabled ? "enc" : "clear")}`;
    const hasThumbnails = !drmEnabled && !file.drmProtected && file.playbackMode !== PlaybackMode.DIRECT;
    return {
      media: {
        assetId,
        damType,
        manifestUrls: { high: manifestUrl, low: manifestUrl },
        mode: file.playbackMode ?? PlaybackMode.REMUX,
        duration: file.duration ?? undefined,
        drmProtected: file.drmProtected,
        ...(drmEnabled && { drmConfig: drmConfigOf(drmHardware) }),
        // An upload with DRM makes no thumbnails.
        ...(hasThumbnails && { thumbnailsM3u8Url: `${folder}thumbnails.m3u8` }),
      },
      // The clear copy and the thumbnails of a protected file lie in the same folder.
      mediaPath: `${localFiles.pathOf(ownerId, assetId)}${drmEnabled ? "hls/enc/" : ""}`,
      sealed: file.isPrepared,
      availableUntil: file.isPrepared ? undefined : file.availableUntil,
    };
  };
