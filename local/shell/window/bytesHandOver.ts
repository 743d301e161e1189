import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DevToolsSession } from "../browser/devToolsPipe";
import { BYTES_INPUTS } from "../wire/messages";

/** A page that was left before it read its bytes never will. */
const KEEP_MS = 60_000;
const MEMORY_FOLDER = "/dev/shm";

/**
 * Large replies reach the page as picked files: the browser's own pipe takes seconds for a few megabytes,
 * and reading a file is several times as fast as a request.
 */
export class BytesHandOver {
  private folder: string | undefined;
  private count = 0;

  newId(): string {
    this.count += 1;
    return String(this.count);
  }

  async give(session: DevToolsSession, id: string, bytes: Uint8Array): Promise<void> {
    this.folder ??= makeFolder();
    const path = join(this.folder, id);
    await writeFile(path, bytes, { mode: 0o600 });
    setTimeout(() => this.drop(id), KEEP_MS).unref();
    const { result } = await session.send("Runtime.evaluate", {
      expression: `globalThis[Symbol.for("${BYTES_INPUTS}")](${JSON.stringify(id)})`,
    });
    await session.send("DOM.setFileInputFiles", { files: [path], objectId: result.objectId });
  }

  drop(id: string): void {
    if (this.folder) rm(join(this.folder, id), { force: true }).catch(() => {});
  }
}

function makeFolder(): string {
  const folder = mkdtempSync(join(existsSync(MEMORY_FOLDER) ? MEMORY_FOLDER : tmpdir(), "desktop-bytes-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  return folder;
}
