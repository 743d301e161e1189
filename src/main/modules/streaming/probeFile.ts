import { open } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

const READ_LIMIT_MS = 5_000;

/**
 * Whether the first and the last byte of a file can be read, and soon. A network drive may leave a read without an answer,
 * and a file of a cloud folder may have to be downloaded first, which the read begins.
 */
export async function probeFile(
  path: string,
  limitMs = READ_LIMIT_MS,
): Promise<"readable" | "missing" | "late"> {
  const limit = new AbortController();
  const late = sleep(limitMs, "late" as const, { signal: limit.signal }).catch(() => "late" as const);
  try {
    return await Promise.race([readEnds(path), late]);
  } catch {
    return "missing";
  } finally {
    limit.abort();
  }
}

async function readEnds(path: string): Promise<"readable"> {
  const file = await open(path, "r");
  try {
    const { size } = await file.stat();
    for (const position of [0, Math.max(0, size - 1)]) await file.read(Buffer.alloc(1), 0, 1, position);
    return "readable";
  } finally {
    await file.close();
  }
}
