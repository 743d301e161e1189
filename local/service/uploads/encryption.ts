import { copyFile, rename } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import type { DrmKeyGrant } from "../../../web/api/types";

/** Makes the protected rendition, "enc/", of an upload. */
export interface Encryption {
  mintKey(asset: { ownerId: string; assetId: string }): DrmKeyGrant;
  /** Writes the protected form of the init or a media segment; `target` appears whole or not at all. */
  encrypt(asset: { ownerId: string; assetId: string }, source: string, target: string): Promise<void>;
}

const copy = async (source: string, target: string) => {
  await copyFile(source, `${target}.tmp`);
  await rename(`${target}.tmp`, target);
};

/** No upload is eligible. Uploads that got a key before a restart still complete. */
export const noEncryption: Encryption = {
  mintKey: () => ({ eligible: false }),
  encrypt: (_asset, source, target) => copy(source, target),
};

/** Plays the protocol of an encrypting service, but only copies each object after a delay. */
export function plainCopyEncryption(delayMs: number): Encryption {
  const signalling = '#EXT-X-KEY:METHOD=SAMPLE-AES-CTR,URI="data:text/plain;base64,"';
  return {
    mintKey: () => ({
      eligible: true,
      hlsSignaling: { widevine: { media: Buffer.from(signalling).toString("base64") } },
      encryptVia: "notify",
    }),
    async encrypt(_asset, source, target) {
      await sleep(delayMs, undefined, { ref: false });
      await copy(source, target);
    },
  };
}
