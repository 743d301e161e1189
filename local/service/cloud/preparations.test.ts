/*
 * Starts the real service, lets it convert films written for the purpose, and inspects what a
 * viewer would get. Each test has its own folder, service and signed-in socket, held in variables
 * that `start` fills. `prepare` asks for a file over the socket, `heard` collects the events since
 * the last start, and `next` waits for one of them. The outcome is then read over HTTP, from the
 * list of files down to single frames.
 */
import { execFileSync } from "node:child_process";
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { io, type Socket } from "socket.io-client";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DamPage, PreparedDamFile } from "../../../web/api/damApi";
import { decryptFilm, inspectFilm } from "../../media/inspectFilm";
import { H264, HEVC_OPEN_GOP, writeTestFilm } from "../../media/testFilm";
import { TEST_TIMEOUT_MS } from "../../testLimits";
import { type Control, connectControl } from "../controls/connectControl";
import { type LocalService, startService } from "../startService";

const IRIS = "iris@example.com";
/**
 * At 24000/1001 frames a second, 190 frames last about 7.92 seconds.
 */
const FRAMES = 190;

let folder: string;
let service: LocalService;
let control: Control;
let token: string;
let socket: Socket;
let heard: { event: string; payload: Record<string, unknown> }[];

async function start() {
  // Port 0 lets the system choose a free one, hence `service.origin` in the requests. The data
  // stays in `folder`, so a second start finds what the first one left.
  service = await startService({ port: 0, dataDir: join(folder, "data"), webRoot: folder });
  control = connectControl(service.origin);
  const code = await control.makeSignInCode(IRIS);
  const answer = await fetch(`${service.origin}/api/v1/auth/exchange?code=${code}`, { method: "POST" });
  ({ token } = await answer.json());
  // Emptied at each start, so that an event from before a restart can't satisfy a later wait.
  heard = [];
  socket = io(service.origin, { path: "/api/socket.io/", transports: ["websocket"], auth: { token } });
  // Set before the connection is up, so that events sent right after it aren't missed.
  socket.onAny((event, payload) => heard.push({ event, payload }));
  await new Promise<void>((resolve) => socket.once("connect", () => resolve()));
}
async function stop() {
  socket.close();
  await service.stop();
}
async function ask<Body>(path: string, method = "GET", others = {}): Promise<Body> {
  // `others` comes last and can replace the headers before it.
  const headers = { authorization: `Bearer ${token}`, "x-dam-type": "box", ...others };
  return (await fetch(`${service.origin}/api/v1/dam/${path}`, { method, headers })).json() as Body;
}
/**
 * Walks down from the account to the folder, since each request needs the ids found above it. A
 * name that isn't there gives an empty id.
 */
async function findFile(name: string) {
  const open = async (path: string, wanted: string) =>
    (await ask<DamPage>(path)).data.find((item) => item.name === wanted)?.id ?? "";
  const account = await open("accounts", "Northlight Pictures");
  const workspace = await open(`workspaces/${account}`, "Features");
  const project = await open(`projects/${account}/${workspace}`, "Your files");
  return open(`folders/${account}/${project}/children`, name);
}
async function prepare(name: string, options: { useMediaPackage?: boolean; useDrm?: boolean } = {}) {
  const assetId = await findFile(name);
  // The URL has to come from the provider, as the service refuses to download from others.
  const { url } = await ask<{ url: string }>(`box/download-url/${assetId}`);
  const wish = { useMediaPackage: false, useDrm: false, ...options };
  socket.emit("dam-file-prepare", { damType: "box", assetId, originalUrl: url, fileName: name, ...wish });
  return assetId;
}
const next = (event: string) =>
  vi.waitFor(() => {
    // Finds the first such event since the start, even one that came before this call. Waiting
    // twice for the same name therefore gives the same payload.
    const found = heard.find((one) => one.event === event);
    if (!found) throw new Error(`no ${event}: ${JSON.stringify(heard.at(-1))}`);
    return found.payload;
  }, TEST_TIMEOUT_MS);
/**
 * Looks for this test's folder in the arguments, so that ffmpeg processes started elsewhere don't
 * count.
 */
const conversions = () =>
  execFileSync("ps", ["-eo", "args"], { encoding: "utf8" })
    .split("\n")
    .filter((line) => line.startsWith("ffmpeg") && line.includes(folder));

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "cloud-"));
  await start();
  await control.connectStorage(IRIS, "box");
  const own = await control.storageFolder("box");
  // The frames of a real camera: a fraction of a rate, B-frames, and a length that fills no last segment.
  await writeTestFilm(join(own, "Cut.mov"), { seconds: (FRAMES * 1001) / 24000, fps: "24000/1001" });
  await writeFile(join(own, "Broken.mp4"), "no film");
});
afterEach(async () => {
  // The service has to stop first, or it could still be writing into the folder while it is
  // removed.
  await stop();
  await rm(folder, { recursive: true, force: true });
});

/** Everything that a viewer would download. */
async function download(folderUrl: string, key: string): Promise<(Uint8Array | Buffer)[]> {
  // Names are resolved against the folder's URL, which must end with a slash, or its last part
  // would be replaced.
  const get = (name: string) =>
    fetch(new URL(name, folderUrl), { headers: { authorization: `Bearer ${key}` } });
  // For a moment, a new protected channel serves nothing yet.
  const playlist = await vi.waitFor(async () => {
    const text = await (await get("stream.m3u8")).text();
    // This tag ends a finished playlist. Without it the list could lack segments, and frames would
    // seem to be missing.
    expect(text).toContain("#EXT-X-ENDLIST");
    return text;
  });
  const names = playlist.match(/\w+\.(mp4|m4s|ts)\b/g) ?? [];
  // `Promise.all` keeps the order of the playlist, whichever download ends first.
  return Promise.all(names.map(async (name) => new Uint8Array(await (await get(name)).arrayBuffer())));
}

it.each([
  { useMediaPackage: false, useDrm: false },
  { useMediaPackage: false, useDrm: true },
  { useMediaPackage: true, useDrm: false },
  { useMediaPackage: true, useDrm: true },
])("prepares every frame of a file: %o", async (options) => {
  const assetId = await prepare("Cut.mov", options);
  // Empty unless the file went to MediaPackage; the lines below use that to tell the two cases
  // apart.
  const { mediaPackageChannelId: channelId = "" } = await next("dam-prepare-complete");
  await next("dam-playback-ready");
  const mode = options.useMediaPackage ? "mediapackage" : "s3";
  const list = async (headers = {}) =>
    (await ask<{ data: PreparedDamFile[] }>(`prepared-files?damType=box&mode=${mode}`, "GET", headers)).data;
  const data = await list();
  expect(data).toMatchObject([{ assetId, name: "Cut.mov", drmProtected: options.useDrm }]);
  expect(await list({ "x-organization-id": "org_northlight" }), "in another workspace").toEqual([]);

  // A channel is played under its own id, any other copy under the provider's asset id.
  const file = { damType: channelId ? "mediapackage" : "box", assetId: String(channelId || assetId) };
  const response = await fetch(`${service.origin}/api/v1/dam/playback-cookie`, {
    method: "POST",
    headers: { authorization: `Bearer ${token}`, "content-type": "application/json" },
    body: JSON.stringify(file),
  });
  const grant = (await response.json()) as { token: string; resourcePath: string };
  // For a copy without a channel, the granted path covers more than one folder: with DRM the star
  // becomes "hls/enc/", without it "hls/clear/".
  const path = grant.resourcePath.replace("*", channelId ? "" : `hls/${options.useDrm ? "enc" : "clear"}/`);
  const parts = await download(service.origin + path, grant.token);
  const key = await control.contentKeyOf(IRIS, file.assetId);
  const { frames } = await inspectFilm(options.useDrm ? [await decryptFilm(parts, key ?? "")] : parts);
  // The numbers must run from 0 to 189, which shows that no frame is lost, doubled or out of
  // place, even where two segments meet.
  expect(frames.map(({ number }) => number)).toEqual([...Array(FRAMES).keys()]);
  // A channel's clock may begin elsewhere, so its times are measured from its first frame. The
  // other copies have to begin at zero.
  const start = channelId ? (frames[0]?.timeSec ?? 0) : 0;
  // The 2 ms are tight enough to notice a rounded rate: frame 189 belongs at 7.883 s, but at 24
  // frames a second it would come at 7.875 s.
  expect(
    frames.every(({ timeSec, number }) => Math.abs(timeSec - start - (number * 1001) / 24000) < 0.002),
  ).toBe(true);
});

it.each([
  ["H.264", H264, "direct-playback"],
  ["HEVC", HEVC_OPEN_GOP, "remux"],
])("hands out an MP4 as it is only if every browser plays it: %s", async (_codec, video, mode) => {
  await writeTestFilm(join(await control.storageFolder("box"), "Phone.mp4"), { seconds: 1, video });
  // The container is the same both times, so the codec alone decides whether the file is handed
  // out as it is.
  await prepare("Phone.mp4");
  expect(await next("dam-prepare-complete")).toMatchObject({ mode });
});

it("leaves no process and no file behind when a preparation is cancelled", async () => {
  await control.setPreparationFault(IRIS, { isSlow: true });
  // Longer than the test may take: only the cancel can end it.
  const long = { seconds: (2 * TEST_TIMEOUT_MS) / 1000, fps: 1, audio: false } as const;
  await writeTestFilm(join(await control.storageFolder("box"), "Long.mov"), long);
  const assetId = await prepare("Long.mov");
  // The same file in the other mode is a preparation of its own, so two conversions run side by
  // side.
  await prepare("Long.mov", { useMediaPackage: true });
  await vi.waitFor(() => expect(conversions()).toHaveLength(2), TEST_TIMEOUT_MS);
  // No mode is given, so this cancels both. The answer comes after the processes have ended, which
  // is why the next check doesn't poll.
  await ask(`cache/box/${assetId}`, "DELETE");
  expect(conversions()).toEqual([]);
  const filesIn = async (name: string) =>
    (await readdir(join(folder, "data", name), { recursive: true, withFileTypes: true })).filter((entry) =>
      entry.isFile(),
    );
  // Finished copies, channels and the downloaded originals: a cancelled preparation may leave
  // empty folders there, but no file.
  expect([
    ...(await filesIn("media")),
    ...(await filesIn("channels")),
    ...(await filesIn("cloud/downloads")),
  ]).toEqual([]);
  // One for each mode.
  expect(heard.filter(({ event }) => event === "dam-file-removed")).toHaveLength(2);
  expect(await control.listChannels(IRIS)).toEqual([]);
});

it("goes on after a restart", async () => {
  await control.setPreparationFault(IRIS, { isSlow: true });
  await prepare("Cut.mov");
  // Progress shows that the work has begun, so the stop interrupts it halfway.
  await next("dam-transcode-progress");
  await stop();
  expect(conversions()).toEqual([]);
  await start();
  // Nobody asks for the file again: the service has to take up the interrupted preparation by
  // itself.
  await vi.waitFor(async () => {
    const { data } = await ask<{ data: PreparedDamFile[] }>("prepared-files?damType=box&mode=s3");
    expect(data).toMatchObject([{ name: "Cut.mov" }]);
  }, TEST_TIMEOUT_MS);
});

it("says why a preparation fails, and gives its channel back", async () => {
  await prepare("Broken.mp4", { useMediaPackage: true });
  expect(await next("dam-prepare-error")).toMatchObject({ error: "The file is damaged, or holds no video." });
  // The error comes before the cleaning up is done, so the channels are counted after this event.
  await next("dam-file-removed");
  expect(await control.listChannels(IRIS)).toEqual([]);
});

it("downloads from its own providers only", async () => {
  const assetId = await findFile("Cut.mov");
  const wish = { damType: "box", assetId, fileName: "a.mov", useMediaPackage: false, useDrm: false };
  // An address of the service itself, but not one from which Box hands out files: the right host
  // isn't enough.
  socket.emit("dam-file-prepare", { ...wish, originalUrl: `${service.origin}/api/v1/dam/me` });
  expect(await next("dam-prepare-error")).toMatchObject({ error: "Box doesn't serve this URL." });
});
