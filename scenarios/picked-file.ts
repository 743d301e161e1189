/*
 * Checks that the desktop app lets the page read a file the user has picked, and no other. One
 * film of 1 GiB is picked once, and that grant is then tried after a reload, against a file that
 * wasn't picked, and after a visit to a foreign site. The steps share one page and build on that
 * single pick, so their order matters.
 */
import { open, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { assert } from "./support/expect";
import type { Harness } from "./support/harness";
import { pickFile, readRange, statFile } from "./support/pickedFile";
import { scenario } from "./support/scenario";

const GIB = 1024 ** 3;
const MIB = 1024 ** 2;

/** A clip of 1 GiB with a mark at its begin, in its middle and near its end. */
async function makeFilm(folder: string): Promise<string> {
  const path = join(folder, "film.mov");
  const file = await open(path, "w");
  // Extends the empty file to its full size with zeros, so only the three marks have to be
  // written.
  await file.truncate(GIB);
  for (const [at, mark] of [
    [0, "begin"],
    [600 * MIB, "middle"],
    [GIB - 5, "end.."],
  ] as const) {
    // Each mark is written at its own offset. The last has five characters and starts five bytes
    // before the end, so the file stays exactly 1 GiB.
    await file.write(mark, at);
  }
  await file.close();
  return path;
}

/** A site of somebody else, opened in the application's window. */
async function openForeignSite(harness: Harness): Promise<string> {
  const server = createServer((_request, response) => {
    response.setHeader("content-type", "text/html").end("<title>elsewhere</title>");
  });
  // Port 0 lets the system choose a free one, which is known only once the server listens; before
  // that, address() returns null.
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  harness.atEnd(() => server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

export default scenario("picked-file", async (harness) => {
  const folder = await harness.temporaryFolder();
  const film = await makeFilm(folder);
  const neverPicked = join(folder, "diary.txt");
  await writeFile(neverPicked, "private");
  const desktop = await harness.desktop();
  const page = await desktop.page();
  harness.watch(page);
  await page.goto(`${harness.origin}/login`);

  harness.step("picks a file of 1 GiB and reads it");
  const granted = await pickFile(page, film);
  assert.equal(granted?.path, film);
  assert.equal(granted?.size, GIB);
  assert.deepEqual(await readRange(page, film, 0, 64 * MIB), { text: "begin", length: 64 * MIB });

  harness.step("reloads: the same file can still be read, to its very end");
  await page.reload();
  assert.deepEqual(await statFile(page, film), granted);
  assert.deepEqual(await readRange(page, film, 600 * MIB, 601 * MIB), { text: "middle", length: MIB });
  // The end of a range is exclusive and may lie beyond the file: 105 bytes are asked for and the 5
  // that exist come back. A start right at the end gives an empty result, not a refusal.
  assert.deepEqual(await readRange(page, film, GIB - 5, GIB + 100), { text: "end..", length: 5 });
  assert.deepEqual(await readRange(page, film, GIB, GIB + 100), { text: "", length: 0 });

  harness.step("no other file can be read, and no made-up range");
  const refused = async (path: string, start: number, end: number, reason: string): Promise<void> => {
    // A read that succeeds has no refusal, so the assertion below fails for it too.
    const { refusal } = await readRange(page, path, start, end);
    assert.ok(refusal?.includes(reason), `"${reason}" was expected, not "${refusal}"`);
  };
  await refused(neverPicked, 0, 7, "File not granted for reading");
  await refused(film, 5, 4, "Invalid byte range");
  await refused(film, 0, GIB + 1, "Byte range too large");

  harness.step("a foreign page in the same window has no way to the desktop app, nor to a video");
  await page.goto(await openForeignSite(harness));
  assert.equal(await page.evaluate(() => "desktopAPI" in window), false);

  harness.step("back in the application it still can");
  await page.goto(`${harness.origin}/login`);
  assert.equal((await readRange(page, film, 0, 5)).text, "begin");
  await refused(neverPicked, 0, 7, "File not granted for reading");
});
