import { link } from "node:fs/promises";
import { createRequire } from "node:module";
import { basename, join, parse } from "node:path";
import type { Page } from "playwright-core";
import { decryptFilm, inspectFilm } from "../../local/media/inspectFilm";
import { decodeIndexRanges } from "../../web/lib/indexRanges";
import { assert, until } from "./expect";
import type { Harness } from "./harness";
import { openConsole } from "./openConsole";

export const UPLOADER = "iris@example.com";
/** A whole upload on a loaded machine. */
const UPLOAD_PATIENCE_MS = 90_000;
/** Of all pages: they can pick the same file. */
let addedFiles = 0;

export type UploadsPage = Awaited<ReturnType<typeof openUploadsPage>>;

/** The console of somebody who buffers files, with what the service and the bucket know of them. */
export async function openUploadsPage(harness: Harness, { page: given }: { page?: Page } = {}) {
  const page = given ?? (await (await harness.person()).newPage());
  const { control } = harness;
  const console = await openConsole(harness, page, UPLOADER);
  // The desktop application would present them in real time; a browser can't.
  if (given) await console.setBuffering("Buffer with S3");

  const upload = async (id: string) =>
    (await control.listUploads(UPLOADER)).find(({ assetId }) => assetId === id);
  const confirmed = async (id: string) => decodeIndexRanges((await upload(id))?.confirmed ?? "");
  const row = (name: string) =>
    page.getByRole("button", { name: `Remove ${name}`, exact: true }).locator("..");
  const assetIdOf = async (name: string) =>
    (await control.listLocalFiles(UPLOADER)).find((file) => file.name === name)?.s3Key;

  async function download(url: string): Promise<Buffer> {
    const response = await page.request.get(new URL(url, harness.origin).href);
    assert.equal(response.status(), 200, url);
    return response.body();
  }
  /** Returns the URL of the file's master playlist, and sets the media cookie for it. */
  const masterUrl = async (id: string): Promise<string> =>
    JSON.parse(String(await download(`/api/v1/dam/preview-url?damType=local&assetId=${id}`))).url;

  return {
    ...console,
    row,
    upload,
    confirmed,
    download,
    masterUrl,

    /** Picks files, each under a name of its own: the console takes none twice. Returns the new paths. */
    async add<Paths extends string[]>(...paths: Paths) {
      const added = paths.map((path) => {
        const { dir, name, ext } = parse(path);
        return join(dir, `${name}-${++addedFiles}${ext}`);
      });
      await Promise.all(added.map((path, index) => link(paths[index] ?? "", path)));
      await console.addFiles(...added);
      await Promise.all(added.map((path) => row(basename(path)).waitFor()));
      return added as { [Index in keyof Paths]: string };
    },

    /** Returns the file's asset id. */
    async untilPlayable(path: string): Promise<string> {
      const isPlayable = /Ready|Plays without stops/;
      await console.fileRow(path).filter({ hasText: isPlayable }).waitFor({ timeout: UPLOAD_PATIENCE_MS });
      return until("the service lists the file", () => assetIdOf(basename(path)));
    },

    untilFailed: (path: string, reason: string) =>
      row(basename(path)).getByText(reason).waitFor({ timeout: UPLOAD_PATIENCE_MS }),

    async untilCompleted(id: string): Promise<void> {
      await until("the upload is whole", async () => (await upload(id))?.isSealed, {
        withinMs: UPLOAD_PATIENCE_MS,
      });
    },

    untilConfirmed: (id: string, count: number) =>
      until(`${count} segments are confirmed`, async () => (await confirmed(id)).length >= count, {
        withinMs: UPLOAD_PATIENCE_MS,
      }),

    /** The indices of the segments that reached the bucket, in order, repeats included. */
    async sentSegments(id: string): Promise<number[]> {
      return (await control.listBucketRequests()).flatMap(({ method, key }) => {
        const index = /segment_(\d+)/.exec(key)?.[1];
        return method === "PUT" && key.includes(id) && index ? [Number(index)] : [];
      });
    },

    async switchDrm(isOn: boolean): Promise<void> {
      await page.getByRole("switch", { name: "DRM" }).click();
      if (isOn) await console.button("Turn on").click();
    },

    /** Waits until the service has the whole file, then reads it as a viewer would and has ffmpeg decode it. */
    async expectWholeFilm(id: string, frameCount: number, rendition = "clear") {
      await this.untilCompleted(id);
      const folder = (await masterUrl(id)).replace("clear/master.m3u8", `${rendition}/`);
      assert.match(String(await download(`${folder}master.m3u8`)), /^stream\.m3u8$/m);
      const playlist = String(await download(`${folder}stream.m3u8`));
      assert.match(playlist, /^(?!.*GAP).*ENDLIST\n$/s);
      const names = playlist.match(/init\.mp4|segment_\d+\.m4s/g) ?? [];
      const parts = await Promise.all(names.map((name) => download(folder + name)));
      const key = rendition === "enc" && (await control.contentKeyOf(UPLOADER, id));
      const { frames } = await inspectFilm(key ? [await decryptFilm(parts, key)] : parts);
      assert.deepEqual(
        frames.map(({ number }) => number),
        Array.from({ length: frameCount }, (_, number) => number),
      );
    },
  };
}

/** Plays a playlist on the page with hls.js and nothing else, paused at a time. */
export async function showWithPlainHls(page: Page, url: string, seconds: number) {
  await page.addScriptTag({ path: createRequire(import.meta.url).resolve("hls.js/dist/hls.min.js") });
  await page.evaluate(
    ([url, startPosition]) => {
      const { Hls } = window as unknown as { Hls: typeof import("hls.js").default };
      const hls = new Hls({ startPosition });
      hls.loadSource(url);
      hls.attachMedia(document.body.appendChild(document.createElement("video")));
    },
    [url, seconds] as const,
  );
}
