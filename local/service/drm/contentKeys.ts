import { randomBytes } from "node:crypto";
import { copyFile, mkdir, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { DrmConfig } from "../../../web/realtime/events/files";
import { type ContentKey, encryptInit, encryptSegment, withKeyTag } from "../../media/commonEncryption";
import type { JsonTables } from "../core/jsonTables";

/** Never contacted: the license proxy recognises it, and answers in its place. */
export const LICENSE_SERVER_URL = "https://license.drm.example/widevine";

export const drmConfigOf = (hardwareDrm: boolean): DrmConfig => ({
  widevine: { licenseUrl: LICENSE_SERVER_URL },
  hardwareDrm,
});

/** Whatever is encrypted with a key of its own: a file, a channel, a screenshare. */
export interface ProtectedAsset {
  ownerId: string;
  assetId: string;
}

/** A random key for each protected asset, kept over restarts. */
export function openContentKeys(tables: JsonTables) {
  const table = tables.table<{ id: string; secret: string }>("content-keys");
  const nameOf = ({ ownerId, assetId }: ProtectedAsset) => `${ownerId} ${assetId}`;

  function find(asset: ProtectedAsset): ContentKey | undefined {
    const stored = table.get(nameOf(asset));
    return stored && { id: Buffer.from(stored.id, "hex"), secret: Buffer.from(stored.secret, "hex") };
  }

  return {
    find,
    /** Returns the asset's key, which is made at the first call. */
    ensure(asset: ProtectedAsset): ContentKey {
      const key = find(asset) ?? { id: randomBytes(16), secret: randomBytes(16) };
      table.set(nameOf(asset), { id: key.id.toString("hex"), secret: key.secret.toString("hex") });
      return key;
    },
    remove: (asset: ProtectedAsset) => void table.delete(nameOf(asset)),
  };
}

export type ContentKeys = ReturnType<typeof openContentKeys>;

/** Encrypts "init.mp4" or a media segment from `folder`'s "clear/" into its "enc/", where it appears whole. */
export async function encryptObject(folder: string, name: string, key: ContentKey): Promise<void> {
  const init = await readFile(join(folder, "clear/init.mp4"));
  const encrypted =
    name === "init.mp4"
      ? encryptInit(init, key)
      : encryptSegment(await readFile(join(folder, "clear", name)), init, key);
  const target = join(folder, "enc", name);
  await mkdir(join(folder, "enc"), { recursive: true });
  await writeFile(`${target}.tmp`, encrypted);
  await rename(`${target}.tmp`, target);
}

/** Makes "enc/" from a complete "clear/" that holds its own playlists. */
export async function encryptRendition(folder: string, key: ContentKey): Promise<void> {
  for (const name of await readdir(join(folder, "clear"))) {
    if (!name.endsWith(".m3u8")) await encryptObject(folder, name, key);
  }
  const playlist = await readFile(join(folder, "clear/stream.m3u8"), "utf8");
  await writeFile(join(folder, "enc/stream.m3u8"), withKeyTag(playlist, key));
  await copyFile(join(folder, "clear/master.m3u8"), join(folder, "enc/master.m3u8"));
}
