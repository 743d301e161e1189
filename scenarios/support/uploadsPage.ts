import { createRequire } from "node:module";
import type { Page } from "playwright-core";
import { decryptFilm, inspectFilm } from "../../local/media/inspectFilm";
import { decodeIndexRanges } from "../../web/lib/indexRanges";
import type { UploadStatus } from "../../web/stores/uploadQueueState";
import { assert, until } from "./expect";
import type { Harness } from "./harness";
import { signIn } from "./signIn";

export const UPLOADER = "iris@example.com";
/** A whole upload on a loaded machine. */
const UPLOAD_PATIENCE_MS = 90_000;

export type UploadsPage = Awaited<ReturnType<typeof openUploadsPage>>;

/** Opens the page that mounts the real upload queue, and returns what a scenario does with it. */
export async function openUploadsPage(
  harness: Harness,
  {
    page: given,
    meeting = "uploads",
    organization,
  }: { page?: Page; meeting?: string; organization?: string } = {},
) {
  const page = given ?? (await (await harness.person()).newPage());
  await signIn(harness, page.context(), UPLOADER);
  const query = new URLSearchParams({ meeting, ...(organization && { organization }) });
  const untilShown = () => page.getByRole("heading", { name: "Uploads" }).waitFor();
  await page.goto(`${harness.origin}/scenarios/uploads/index.html?${query}`);
  await untilShown();

  const queue = () => page.evaluate(() => window.uploads.queue());
  const upload = async (id: string) =>
    (await harness.control.listUploads(UPLOADER)).find(({ assetId }) => assetId === id);
  const confirmed = async (id: string) => decodeIndexRanges((await upload(id))?.confirmed ?? "");

  async function download(url: string): Promise<Buffer> {
    const response = await page.request.get(new URL(url, harness.origin).href);
    assert.equal(response.status(), 200, url);
    return response.body();
  }
  /** Returns the URL of the file's master playlist, and sets the media cookie for it. */
  const masterUrl = async (id: string): Promise<string> =>
    JSON.parse(String(await download(`/api/v1/dam/preview-url?damType=local&assetId=${id}`))).url;

  return {
    page,
    upload,
    confirmed,
    download,
    masterUrl,
    item: async (id: string) => (await queue()).find((item) => item.id === id),
    seek: (seconds: number) => page.evaluate((to) => window.uploads.seek(to), seconds),

    async reload() {
      await page.reload();
      await untilShown();
    },

    /** Picks files, and returns their asset ids. */
    async add<Paths extends string[]>(...paths: Paths) {
      const known = (await queue()).length;
      await page.getByLabel("Files").setInputFiles(paths);
      const added = await until("the files are queued", async () => {
        const items = (await queue()).slice(known);
        return items.length === paths.length && items;
      });
      return added.map(({ id }) => id) as { [Index in keyof Paths]: string };
    },

    /** Fails at once if the upload ends in another way. */
    untilStatus: (id: string, status: UploadStatus) =>
      until(
        `the upload is ${status}`,
        async () => {
          const item = (await queue()).find((one) => one.id === id);
          if (item?.status === "failed" || item?.status === "completed")
            assert.equal(item.status, status, `${item.error}`);
          return item?.status === status && item;
        },
        { withinMs: UPLOAD_PATIENCE_MS },
      ),

    untilConfirmed: (id: string, count: number) =>
      until(`${count} segments are confirmed`, async () => (await confirmed(id)).length >= count, {
        withinMs: UPLOAD_PATIENCE_MS,
      }),

    /** The indices of the segments that reached the bucket, in order, repeats included. */
    async sentSegments(id: string): Promise<number[]> {
      return (await harness.control.listBucketRequests()).flatMap(({ method, key }) => {
        const index = /segment_(\d+)/.exec(key)?.[1];
        return method === "PUT" && key.includes(id) && index ? [Number(index)] : [];
      });
    },

    /** Waits for the upload's end, then reads the file as a viewer would and has ffmpeg decode it. */
    async expectWholeFilm(id: string, frameCount: number, rendition = "clear") {
      await this.untilStatus(id, "completed");
      assert.ok((await upload(id))?.isSealed, "the service knows that the upload is complete");
      const folder = (await masterUrl(id)).replace("clear/master.m3u8", `${rendition}/`);
      assert.match(String(await download(`${folder}master.m3u8`)), /^stream\.m3u8$/m);
      const playlist = String(await download(`${folder}stream.m3u8`));
      assert.match(playlist, /^(?!.*GAP).*ENDLIST\n$/s);
      const names = playlist.match(/init\.mp4|segment_\d+\.m4s/g) ?? [];
      const parts = await Promise.all(names.map((name) => download(folder + name)));
      const key = rendition === "enc" && (await harness.control.contentKeyOf(UPLOADER, id));
      const { frames } = await inspectFilm(key ? [await decryptFilm(parts, key)] : parts);
      assert.deepEqual(
        frames.map(({ number }) => number),
        Array.from({ length: frameCount }, (_, number) => number),
      );
    },
  };
}

/** Plays a playlist on the page with hls.js and nothing else, paused at a time. */
export async function showWithPlainHls(
  page: Page,
  url: string,
  seconds: number,
  { useLocalLoader = false } = {},
) {
  await page.addScriptTag({ path: createRequire(import.meta.url).resolve("hls.js/dist/hls.min.js") });
  await page.evaluate(
    ([url, startPosition, useLocalLoader]) => {
      const { Hls } = window as unknown as { Hls: typeof import("hls.js").default };
      const loader = useLocalLoader ? window.uploads.progressiveHLS?.getHlsLoader() : undefined;
      const hls = new Hls({ startPosition, ...(loader && { loader }) });
      hls.loadSource(url);
      hls.attachMedia(document.body.appendChild(document.createElement("video")));
    },
    [url, seconds, useLocalLoader] as const,
  );
}
