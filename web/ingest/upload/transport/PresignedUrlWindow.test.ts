// @vitest-environment jsdom
import { afterEach, expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { PresignedUrlWindow } from "./PresignedUrlWindow";

function setUp() {
  const batches: string[] = [];
  vi.spyOn(damApi, "batchHLSPresignedUrls").mockImplementation(async (_type, _asset, names) => {
    batches.push(`${names[0]} +${names.length - 1}`);
    return Object.fromEntries(
      names.map((name) => [name, { uploadUrl: `/v${batches.length}`, fileUrl: name }]),
    );
  });
  return { batches, urls: new PresignedUrlWindow("asset", 120, new AbortController().signal) };
}
afterEach(() => void vi.unstubAllGlobals());

it("fetches 50 segments ahead, tops up below 10, and shares a batch in flight", async () => {
  const { batches, urls } = setUp();
  await urls.ensure(0);
  await urls.topup(39);
  await urls.topup(40);
  await Promise.all(
    ["clear/segment_110.m4s", "thumbnails/thumb112.jpg"].map((name) => urls.resolveUploadUrl(name)),
  );
  expect(batches).toEqual([
    "clear/segment_0.m4s +99",
    "clear/segment_50.m4s +99",
    "clear/segment_110.m4s +19",
  ]);
  await expect(urls.resolveUploadUrl("enc/master.m3u8")).rejects.toThrow(
    "No presigned URL for enc/master.m3u8",
  );
});

it("renews a refused URL once", async () => {
  const { urls } = setUp();
  const tried: string[] = [];
  vi.stubGlobal("fetch", async (url: string) => {
    tried.push(url);
    return new Response(null, { status: 403 });
  });
  await expect(urls.putObject("clear/segment_0.m4s", new Blob(["x"]))).rejects.toThrow("Upload failed: 403");
  expect(tried).toEqual(["/v1", "/v2"]);
});

it("renews a URL whose refusal the browser reports as a lost connection", async () => {
  const { urls } = setUp();
  vi.useFakeTimers();
  vi.stubGlobal("fetch", async (url: string) => {
    if (url === "/v1") throw new TypeError("Failed to fetch");
    return new Response();
  });
  const stored = urls.putObject("clear/segment_0.m4s", new Blob(["x"]));
  await vi.runAllTimersAsync();
  expect(await stored).toBe("clear/segment_0.m4s");
  vi.useRealTimers();
});
