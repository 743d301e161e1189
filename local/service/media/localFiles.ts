import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join, normalize, sep } from "node:path";
import { streamNameFromFile } from "../../../web/lib/fileNames";
import type { LocalFileRecord } from "../../../web/stores/localFiles";
import { DamType, PlaybackMode } from "../../../web/stores/vocabulary";
import type { JsonTables } from "../core/jsonTables";
import { notifyAll } from "../core/listeners";
import { notFound } from "../core/refusal";

/** The workspace's own bucket that holds a file in place of the service's. */
export interface CustomerBucket {
  workspaceId: string;
  /** Takes the place of the media root. */
  folder: string;
}

/** A film that viewers play as it is, without segments. */
export const WHOLE_FILM = "film.mp4";

/** What viewers load of a file, below its folder's "hls". */
export const entryOf = ({ playbackMode }: LocalFile, rendition: "clear" | "enc" = "clear"): string =>
  playbackMode === PlaybackMode.DIRECT ? WHOLE_FILM : `${rendition}/master.m3u8`;

export interface LocalFile extends LocalFileRecord, Workplace {
  /** The provider that the file was prepared from; absent for one that its owner uploaded. */
  damType?: DamType;
  /** While the file is uploaded: the second up to which it plays without a gap, from the latest seek on. */
  availableUntil?: number;
}

/** Where the owner of a file added it, and may present it. */
export interface Workplace {
  /** Null for the personal workspace. Absent if it is everywhere. */
  organizationId?: string | null;
}

export const isFileOf = ({ organizationId }: Workplace, organization: string | null): boolean =>
  organizationId === undefined || organizationId === organization;

interface StoredFile extends LocalFile {
  ownerId: string;
  bucket?: CustomerBucket;
}

/** The files people uploaded or had prepared from cloud storage, and where their renditions lie. */
export function openLocalFiles(tables: JsonTables, mediaRoot: string) {
  const table = tables.table<StoredFile>("local-files");
  const listeners: ((ownerId: string, file: LocalFile) => void)[] = [];
  const keyOf = (ownerId: string, s3Key: string) => `${ownerId} ${s3Key}`;
  const bucketOf = (ownerId: string, assetId: string) => table.get(keyOf(ownerId, assetId))?.bucket;
  const publicPart = ({ ownerId: _owner, bucket: _bucket, ...file }: StoredFile): LocalFile => file;

  const pathOf = (ownerId: string, assetId: string) => `/dam/${ownerId}/${streamNameFromFile(assetId)}/`;

  const folderOf = (ownerId: string, assetId: string, bucket = bucketOf(ownerId, assetId)) => {
    const root = bucket?.folder ?? mediaRoot;
    const own = join(root, "dam", ownerId) + sep;
    const folder = normalize(join(root, pathOf(ownerId, assetId)));
    if (!folder.startsWith(own) || folder === own) throw new Error(`${assetId} is no name for a folder`);
    return folder;
  };

  const put = (ownerId: string, file: LocalFile, bucket?: CustomerBucket) => {
    table.set(keyOf(ownerId, file.s3Key), { ...file, ownerId, bucket });
    notifyAll(listeners, ownerId, file);
  };

  return {
    mediaRoot,
    /** The path that media tokens name an asset by, whichever bucket holds it. */
    pathOf,
    /** The URL of an asset's folder on the page's origin. */
    urlOf: (ownerId: string, assetId: string, bucket = bucketOf(ownerId, assetId)) =>
      pathOf(ownerId, assetId).replace("/dam/", bucket ? `/dam-byos3/${bucket.workspaceId}/` : "/dam/"),
    /** An asset's folder on disk. */
    folderOf,
    bucketOf,
    find(ownerId: string, assetId: string): LocalFile | undefined {
      const file = table.get(keyOf(ownerId, assetId));
      return file && publicPart(file);
    },
    /** The file that a page names by its type and id; undefined when it came from elsewhere. */
    findOf(ownerId: string, { damType, assetId }: { damType: string; assetId: string }) {
      const file = table.get(keyOf(ownerId, assetId));
      return file && (file.damType ?? DamType.LOCAL) === damType ? publicPart(file) : undefined;
    },
    /** Those that their owner uploaded. */
    listOf: (ownerId: string): LocalFile[] =>
      table.values().flatMap((file) => (file.ownerId === ownerId && !file.damType ? [publicPart(file)] : [])),

    /** Adds or replaces a file's record. */
    put,
    /** A file was added, has grown, or is complete (`isPrepared`). */
    onChange: (listener: (ownerId: string, file: LocalFile) => void) => void listeners.push(listener),

    /** Stores renditions by their names, such as "hls/clear/master.m3u8", as a finished upload. */
    async add(ownerId: string, name: string, files: Record<string, string | Buffer>): Promise<LocalFile> {
      const folder = folderOf(ownerId, name);
      for (const [file, content] of Object.entries(files)) {
        const target = normalize(join(folder, file));
        if (!target.startsWith(folder)) throw new Error(`${file} leads out of its folder`);
        await mkdir(dirname(target), { recursive: true });
        await writeFile(target, content);
      }
      const file: LocalFile = {
        s3Key: name,
        name,
        size: Object.values(files).reduce((sum, content) => sum + content.length, 0),
        duration: null,
        uploadedAt: Date.now(),
        isPrepared: true,
        transcodingStatus: "completed",
        playbackMode: "remux",
        isCustomerBucket: false,
      };
      put(ownerId, file);
      return file;
    },

    async remove(ownerId: string, s3Key: string) {
      if (!table.get(keyOf(ownerId, s3Key))) throw notFound("There is no such file.");
      const folder = folderOf(ownerId, s3Key);
      table.delete(keyOf(ownerId, s3Key));
      await rm(folder, { recursive: true, force: true, maxRetries: 3 });
    },
  };
}

export type LocalFiles = ReturnType<typeof openLocalFiles>;
