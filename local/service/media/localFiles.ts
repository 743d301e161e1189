import { mkdir, rm, writeFile } from "node:fs/promises";
import { dirname, join, normalize, sep } from "node:path";
import type { LocalFileRecord } from "../../../web/api/types";
import { streamNameFromFile } from "../../../web/lib/fileNames";
import type { JsonTables } from "../core/jsonTables";
import { notFound } from "../core/refusal";

type StoredFile = LocalFileRecord & { ownerId: string };

/** The files people uploaded, and where their renditions lie. */
export function openLocalFiles(tables: JsonTables, mediaRoot: string) {
  const table = tables.table<StoredFile>("local-files");
  const keyOf = (ownerId: string, s3Key: string) => `${ownerId} ${s3Key}`;
  const folderOf = (ownerId: string, assetId: string) => {
    const own = join(mediaRoot, "dam", ownerId) + sep;
    const folder = normalize(join(mediaRoot, pathOf(ownerId, assetId)));
    if (!folder.startsWith(own) || folder === own) throw new Error(`${assetId} is no name for a folder`);
    return folder;
  };
  const pathOf = (ownerId: string, assetId: string) => `/dam/${ownerId}/${streamNameFromFile(assetId)}/`;

  return {
    mediaRoot,
    /** The folder of an asset's renditions, as a URL and below the media root. */
    pathOf,
    find: (ownerId: string, assetId: string): LocalFileRecord | undefined =>
      table.get(keyOf(ownerId, assetId)),
    listOf: (ownerId: string): LocalFileRecord[] =>
      table.values().flatMap(({ ownerId: owner, ...file }) => (owner === ownerId ? [file] : [])),

    /** Stores renditions by their names, such as "master.m3u8", as a finished upload. */
    async add(
      ownerId: string,
      name: string,
      files: Record<string, string | Buffer>,
    ): Promise<LocalFileRecord> {
      const folder = folderOf(ownerId, name);
      for (const [file, content] of Object.entries(files)) {
        const target = normalize(join(folder, file));
        if (!target.startsWith(folder)) throw new Error(`${file} leads out of its folder`);
        await mkdir(dirname(target), { recursive: true });
        await writeFile(target, content);
      }
      const size = Object.values(files).reduce((sum, content) => sum + content.length, 0);
      const record: StoredFile = {
        ownerId,
        s3Key: name,
        name,
        size,
        duration: null,
        uploadedAt: Date.now(),
        isPrepared: true,
        transcodingStatus: "completed",
        playbackMode: "remux",
        isCustomerBucket: false,
      };
      table.set(keyOf(ownerId, name), record);
      return record;
    },

    async remove(ownerId: string, s3Key: string) {
      if (!table.delete(keyOf(ownerId, s3Key))) throw notFound("There is no such file.");
      await rm(folderOf(ownerId, s3Key), { recursive: true, force: true });
    },
  };
}

export type LocalFiles = ReturnType<typeof openLocalFiles>;
