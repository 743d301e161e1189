/*
 * Checks how opening a link settles for a zero and a non-zero exit code, by running a small script
 * under the name of the Linux opener.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { shell } from "./shell";

test.each([
  [0, "opened"],
  [4, "xdg-open failed with exit code 4"],
])("a link whose opener ends with %i: %s", async (code, outcome) => {
  const folder = mkdtempSync(join(tmpdir(), "opener-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\nexit ${code}\n`, { mode: 0o755 });
  // The folder comes first on the path, so its script wins over an installed opener.
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const opened = shell.openExternal("https://example.com").then(
    () => "opened",
    ({ message }: Error) => message,
  );
  expect(await opened).toBe(outcome);
});
