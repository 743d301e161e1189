/*
 * Encrypts and decrypts strings with AES-256-GCM under a key that is read once, or created at
 * first use, and then kept in memory.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { firstUserData } from "../app/appFacts";

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
let key: Buffer | undefined;

/** Only this user can read the key; the systems' own key stores guard it better. */
function readKey(): Buffer {
  const file = join(firstUserData, "storage-key");
  try {
    return readFileSync(file);
  } catch {
    const created = randomBytes(KEY_BYTES);
    // With "wx" the write fails if the file exists. A key that is there but could not be read is
    // not replaced, which would make earlier texts undecipherable.
    writeFileSync(file, created, { mode: 0o600, flag: "wx" });
    return created;
  }
}

export const safeStorage = {
  isEncryptionAvailable: (): boolean => true,
  encryptString(text: string): Buffer {
    key ??= readKey();
    const iv = randomBytes(IV_BYTES);
    const cipher = createCipheriv("aes-256-gcm", key, iv);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    // The order that decryptString cuts apart: 5 bytes of text give 12 + 16 + 5 = 33.
    return Buffer.concat([iv, cipher.getAuthTag(), body]);
  },
  decryptString(encrypted: Buffer): string {
    key ??= readKey();
    const decipher = createDecipheriv("aes-256-gcm", key, encrypted.subarray(0, IV_BYTES));
    decipher.setAuthTag(encrypted.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
    const body = encrypted.subarray(IV_BYTES + TAG_BYTES);
    // final throws if the tag does not match, as with changed bytes or another key.
    return Buffer.concat([decipher.update(body), decipher.final()]).toString("utf8");
  },
};
