import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { probeFile } from "./probeFile";

test("tells a file that can be read from one that is gone, and from one that doesn't answer", async () => {
  const folder = mkdtempSync(join(tmpdir(), "silent-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Opening a pipe waits for its writer, as a drive can make one wait.
  const silent = join(folder, "film.mov");
  execFileSync("mkfifo", [silent]);
  const answers = await Promise.all([
    probeFile(import.meta.filename),
    probeFile(join(folder, "gone.mov")),
    probeFile(silent, 50),
  ]);
  expect(answers).toEqual(["readable", "missing", "late"]);
  execFileSync("sh", ["-c", `: > "${silent}"`]);
});
