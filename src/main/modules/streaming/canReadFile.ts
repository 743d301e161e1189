import { open } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

const READ_LIMIT_MS = 5_000;

/**
 * Whether the first and the last byte of a file can be read soon. A network drive may leave a read without an answer, and a
 * file of a cloud folder may have to be loaded first.
 */
export async function canReadFile(path: string, limitMs = READ_LIMIT_MS): Promise<boolean> {
  const limit = new AbortController();
  const isLate = sleep(limitMs, false, { signal: limit.signal }).catch(() => false);
  try {
    return await Promise.race([readEnds(path), isLate]);
  } catch {
    return false;
  } finally {
    limit.abort();
  }
}

async function readEnds(path: string): Promise<boolean> {
  const file = await open(path, "r");
  try {
    const { size } = await file.stat();
    for (const position of [0, Math.max(0, size - 1)]) await file.read(Buffer.alloc(1), 0, 1, position);
    return true;
  } finally {
    await file.close();
  }
}
