import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";

/** Returns undefined for a missing file; throws for an unreadable one. */
export function readJsonFile(path: string): unknown {
  return existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : undefined;
}

/** Replaces the file in one step: these files are written moments before the process exits. */
export function writeJsonFile(path: string, value: unknown): void {
  const draft = `${path}.tmp`;
  writeFileSync(draft, JSON.stringify(value, null, 2));
  renameSync(draft, path);
}
