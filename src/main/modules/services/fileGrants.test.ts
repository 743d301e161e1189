import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { FileGrants, MAX_READ_BYTES } from "./fileGrants";

const PAGE = 1;
let folder: string;
let file: string;
const grants = new FileGrants({ warn: () => {} });

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "grants-"));
  file = join(folder, "film.mov");
  writeFileSync(file, "0123456789");
  await grants.grant(PAGE, file);
});
afterAll(() => rmSync(folder, { recursive: true }));

test.each([
  [2, 5, "234"],
  [8, 50, "89"],
  [10, 20, ""],
  [3, 3, ""],
  [0, MAX_READ_BYTES, "0123456789"],
])("reads %i to %i as %j, with no memory behind it", async (start, end, text) => {
  const bytes = await grants.readRange(PAGE, file, start, end);
  expect(Buffer.from(bytes).toString()).toBe(text);
  expect(bytes.buffer.byteLength).toBe(text.length);
});

test.each([
  [-1, 5, "Invalid byte range"],
  [5, 4, "Invalid byte range"],
  [0.5, 4, "Invalid byte range"],
  ["0", 4, "Invalid byte range"],
  [0, MAX_READ_BYTES + 1, "Byte range too large"],
])("refuses %j to %j", async (start, end, message) => {
  await expect(grants.readRange(PAGE, file, start, end)).rejects.toThrow(message);
});

test("only what the page itself was granted can be read", async () => {
  const notGranted = "File not granted for reading";
  expect(await grants.grant(PAGE, folder)).toBeNull();
  expect(await grants.grant(PAGE, "film.mov")).toBeNull();
  await expect(grants.readRange(PAGE, folder, 0, 1)).rejects.toThrow(notGranted);
  await expect(grants.readRange(2, file, 0, 1)).rejects.toThrow(notGranted);
  await expect(grants.readRange(PAGE, `${folder}/./film.mov`, 0, 1)).rejects.toThrow(notGranted);
  expect(await grants.stat(2, file)).toBeNull();

  const other = join(folder, "other.mov");
  writeFileSync(other, "x");
  expect(await grants.grant(PAGE, other)).toMatchObject({ path: other, size: 1 });
  expect([grants.revoke(PAGE, other), grants.revoke(PAGE, other)]).toEqual([true, false]);
  await expect(grants.readRange(PAGE, other, 0, 1)).rejects.toThrow(notGranted);
});
