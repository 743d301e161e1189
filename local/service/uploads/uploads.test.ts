import { existsSync } from "node:fs";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { fragmentedTestFilm } from "../../media/testFilm";
import { type Control, connectControl } from "../controls/connectControl";
import { type LocalService, startService } from "../startService";

const IRIS = "iris@example.com";
const FACTS = { fileName: "cut.mp4", fileSize: 9 };
const FILE = { ...FACTS, duration: 5.5 };
const PLAN = { ...FACTS, segmentDurations: [2, 2.5, 1], firstStartTime: 0, pdtAnchorEpochMs: 1_000 };

let folder: string;
let service: LocalService;
let control: Control;
let cookie: string;

async function start() {
  service = await startService({ port: 0, dataDir: join(folder, "data"), webRoot: folder });
  control = connectControl(service.origin);
}
async function ask(path: string, body?: object, method = body ? "POST" : "GET") {
  const response = await fetch(`${service.origin}/api/v1/dam/${path}`, {
    method,
    headers: { "content-type": "application/json", cookie },
    body: body && JSON.stringify({ ...(path.startsWith("hls/") && { assetId: "a1" }), ...body }),
  });
  return { status: response.status, body: await response.json() };
}
async function put(name: string) {
  const { urls } = (await ask("hls/batch-presigned-urls", { names: [name] })).body;
  await fetch(urls[name].uploadUrl, { method: "PUT", body: "abc", headers: { "content-type": "video/mp4" } });
}
const confirm = async (index: number, { bytes = 3, anchor = 0 } = {}) =>
  (await ask("hls/segments/confirm", { segments: [{ index, durationSec: 2, bytes }], anchor })).body
    .rejected[0]?.reason;
async function upload(indices: number[], anchor = 0) {
  await ask("hls/plan", PLAN);
  await put("clear/init.mp4");
  for (const index of indices) {
    await put(`clear/segment_${index}.m4s`);
    await confirm(index, { anchor });
  }
  await ask("hls/complete", FILE);
}
async function playlist(rendition = "clear") {
  const { url, token } = (await ask("preview-url?damType=local&assetId=a1")).body;
  const path = url.replace("clear/master", `${rendition}/stream`);
  const response = await fetch(service.origin + path, { headers: { authorization: `Bearer ${token}` } });
  expect(response.headers.get("content-encoding")).toBe("gzip");
  return response.text();
}
const listed = async () => (await ask("local-files")).body[0];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "uploads-"));
  await start();
  const code = await control.makeSignInCode(IRIS);
  const { headers } = await fetch(`${service.origin}/api/v1/auth/exchange?code=${code}`, { method: "POST" });
  cookie = headers
    .getSetCookie()
    .map((line) => line.split(";")[0])
    .join("; ");
});
afterEach(async () => {
  await service.stop();
  await rm(folder, { recursive: true, force: true });
});

it("signs only an upload's names, inside the caller's own asset", async () => {
  const names = ["clear/init.mp4", "clear/stream.m3u8", "enc/segment_0.m4s", "../../x/hls/clear/init.mp4"];
  const { urls } = (await ask("hls/batch-presigned-urls", { names })).body;
  expect(Object.keys(urls)).toEqual(["clear/init.mp4"]);
  expect(urls["clear/init.mp4"].fileUrl).toBe("/dam/user_iris/a1/hls/clear/init.mp4");
  expect((await ask("hls/batch-presigned-urls", { names, assetId: ".." })).status).toBe(400);
});

it("confirms only what the bucket holds", async () => {
  await put("clear/segment_0.m4s");
  expect((await ask("hls/segments/confirm", { segments: [] })).body.code).toBe("not_verified");
  await ask("hls/plan", PLAN);
  expect(await confirm(0)).toBe("init_missing");
  await put("clear/init.mp4");
  expect([await confirm(1), await confirm(3), await confirm(0, { bytes: 4 })]).toEqual([
    "object_missing",
    "not_planned",
    "size_mismatch",
  ]);
  expect((await ask("hls/plan", PLAN)).body).toEqual({ confirmed: "", sealed: false });
  expect(await confirm(0)).toBeUndefined();
});

it("lists gaps, keeps plan and segments over a restart, and seals only a whole file", async () => {
  await upload([1], 1);
  expect(await listed()).toMatchObject({ isPrepared: false, availableUntil: 4.5 });
  expect((await ask("upload/check", { fileName: FILE.fileName })).body).toEqual({
    exists: true,
    transcodingStatus: "processing",
  });
  const growing = await playlist();
  expect(growing.match(/(?<=GAP\n.*\n).*/g)).toEqual(["segment_0.m4s", "segment_2.m4s"]);
  expect(growing).toContain("1970-01-01T00:00:05.500Z");
  expect(growing).not.toContain("ENDLIST");

  await service.stop();
  await start();
  expect((await ask("hls/plan", { ...PLAN, segmentDurations: [3, 2.5] })).body).toMatchObject({
    code: "plan_locked",
    plan: { segmentDurations: PLAN.segmentDurations },
  });
  await upload([0, 2]);
  expect((await ask("hls/plan", PLAN)).body).toEqual({ confirmed: "0-2", sealed: true });
  expect(await listed()).toMatchObject({ isPrepared: true, duration: 5.5 });
  expect(await playlist()).toMatch(/^(?!.*GAP).*ENDLIST\n$/s);
});

it.each([
  ["a cancel by name", () => ask("upload/cancel", { s3Key: null, fileName: FILE.fileName })],
  ["a removal", () => ask("local-files", { s3Key: "a1" }, "DELETE")],
])("leaves nothing behind after %s", async (_how, end) => {
  await upload([0]);
  const assetFolder = dirname(await control.locateObject(IRIS, "a1", ""));
  await end();
  expect([await listed(), await control.listUploads(IRIS), existsSync(assetFolder)]).toEqual([
    undefined,
    [],
    false,
  ]);
});

it("protects what it is notified of at once, and the rest only before it seals", async () => {
  await ask("hls/drm-key", {});
  await upload([0, 1]);
  const { init, segment } = await fragmentedTestFilm({ seconds: 1 });
  const store = async (name: string) =>
    writeFile(await control.locateObject(IRIS, "a1", name), name.includes("init") ? init : segment);
  await Promise.all(["clear/init.mp4", "clear/segment_0.m4s", "clear/segment_1.m4s"].map(store));
  await ask("hls/drm-encrypt", { keys: ["clear/init.mp4", "clear/segment_1.m4s"] });
  const isReady = async (index: number) => (await ask(`hls/enc-ready?assetId=a1&index=${index}`)).body.ready;
  await vi.waitFor(async () => expect([await isReady(0), await isReady(1)]).toEqual([false, true]));
  await put("clear/segment_2.m4s");
  await confirm(2);
  await store("clear/segment_2.m4s");
  await ask("hls/complete", FILE);
  expect(await playlist("enc")).toMatch(/#EXT-X-KEY:.*ENDLIST/s);
});
