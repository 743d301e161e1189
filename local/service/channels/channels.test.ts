/*
 * Runs a real service on a temporary folder, feeds it through the page's upload queue and client,
 * and plays the result back to count its frames. `beforeEach` starts the service and signs in,
 * `buffer` pushes a film, and `download` fetches it as a player does. The service, its control and
 * the current bearer are shared variables, which `start` and `signIn` replace. Faults are set
 * through the control before the film is pushed.
 */
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mediaPackageApi } from "../../../web/api/mediaPackageApi";
import { addMediaPackageFiles } from "../../../web/ingest/channel/queue/mediaPackageQueue";
import {
  getMediaPackageQueue,
  updateMediaPackageQueue,
} from "../../../web/ingest/channel/queue/mediaPackageState";
import { decryptFilm, inspectFilm } from "../../media/inspectFilm";
import { testFilmFile } from "../../media/testFilm";
import { TEST_TIMEOUT_MS } from "../../testLimits";
import { type Control, connectControl } from "../controls/connectControl";
import { type LocalService, startService } from "../startService";

// The page's own queue, pipeline and client feed the service here; only what needs a browser is replaced.
vi.mock("../../../web/ingest/channel/pipeline/readElementDuration", () => ({
  readElementDuration: async () => 0,
}));
vi.mock("../../../web/ingest/channel/queue/pageClaims", () => ({
  noteClaim() {},
  wasAbandoned: () => false,
  findOrphanedClaims: async () => new Set(),
}));
vi.mock("../../../web/media/thumbnails/poster", () => ({ extractPoster: async () => undefined }));
vi.mock("../../../web/platform/clientHeaders", () => ({ clientHeaders: () => ({}) }));
// `authorization` is read at each call, so the client follows whoever signed in last.
vi.mock("../../../web/platform/sessionBearer", () => ({ sessionBearerHeaders: () => ({ authorization }) }));
// A fixed 50 ms, whatever wait was asked for, keeps the page's pauses from slowing the tests.
vi.mock("../../../web/lib/delay", () => ({ delay: () => new Promise((resolve) => setTimeout(resolve, 50)) }));

const IRIS = "iris@example.com";
/**
 * The numbers 0 to 249: ten seconds at 25 frames per second.
 */
const EVERY_FRAME = [...Array(250).keys()];
/**
 * Kept from before the stub in `beforeEach`, which calls it; through the global name the stub
 * would call itself.
 */
const nodeFetch = fetch;

let folder: string;
let service: LocalService;
let control: Control;
let authorization: string;

/**
 * Port 0 lets the system pick a free port, so a restart can change the origin, and the control and
 * `location` are set anew. The data folder stays the same within a test, which is how channels
 * outlive a restart.
 */
async function start() {
  service = await startService({ port: 0, dataDir: join(folder, "data"), webRoot: folder });
  control = connectControl(service.origin);
  vi.stubGlobal("location", new URL(service.origin));
}

/**
 * Returns the body whatever the status, so a test can also match a refusal's `statusCode`.
 */
async function post(path: string, body: object) {
  const headers = { "content-type": "application/json", authorization };
  return (await fetch(`/api/v1/${path}`, { method: "POST", headers, body: JSON.stringify(body) })).json();
}

async function signIn(who: string) {
  // Cleared first, so that the exchange doesn't carry the previous person's bearer.
  authorization = "";
  authorization = `Bearer ${(await post(`auth/exchange?code=${await control.makeSignInCode(who)}`, {})).token}`;
}

async function buffer({ isDrm = false } = {}) {
  // Taken before the spy is set, or the replacement would call itself. It adds `isDrm` to the one
  // claim that the queue is about to make.
  const claim = mediaPackageApi.claimChannel;
  vi.spyOn(mediaPackageApi, "claimChannel").mockImplementationOnce((wish) => claim({ ...wish, isDrm }));
  await addMediaPackageFiles([await testFilmFile("a.mp4", { seconds: 10 })]);
  const outcome = () => getMediaPackageQueue()[0]?.status;
  // Stops at either outcome, so a failed file comes back with its error instead of running into
  // the timeout.
  await expect.poll(outcome, { timeout: TEST_TIMEOUT_MS }).toMatch(/ready|error/);
  const { channelId = "", error } = getMediaPackageQueue()[0] ?? {};
  return { channelId, error };
}

/** Downloads a channel as a player would: its init segment, if any, and then every segment. */
async function download(channelId: string) {
  const { token } = await post("dam/playback-cookie", { damType: "mediapackage", assetId: channelId });
  const get = (name: string) =>
    fetch(`/out/v1/${channelId}/${name}`, { headers: { authorization: `Bearer ${token}` } });
  const playlist = await (await get("stream.m3u8")).text();
  // The names come in the playlist's order, and `Promise.all` keeps it although the downloads run
  // side by side. The parts can therefore be joined as they are.
  const names = playlist.match(/\w+\.(mp4|m4s|ts)\b/g) ?? [];
  const parts = await Promise.all(
    names.map(async (name) => new Uint8Array(await (await get(name)).arrayBuffer())),
  );
  return { get, playlist, parts };
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "channels-"));
  // The page's code asks for relative paths, which have no base outside a browser. The origin is
  // read at each call, so the stub still fits after a restart.
  vi.stubGlobal("fetch", (url: string, init?: RequestInit) => nodeFetch(new URL(url, service.origin), init));
  // The queue is module state and outlives a test, while `buffer` reads its first entry.
  updateMediaPackageQueue(() => []);
  await start();
  await signIn(IRIS);
});
afterEach(async () => {
  // Comes first, so that a clock which a failed test left changed is back before the service
  // stops. The folder goes last, when the service no longer uses it.
  vi.restoreAllMocks();
  await service.stop();
  vi.unstubAllGlobals();
  await rm(folder, { recursive: true, force: true });
});

test("a person has five channels, over a restart, until one is abandoned; nobody else can reach them", async () => {
  for (let count = 0; count < 5; count++) await mediaPackageApi.claimChannel({});
  await service.stop();
  await start();
  await expect(mediaPackageApi.claimChannel({})).rejects.toThrow(/^409/);
  // Service and test share one process, so this moves the service's clock as well. Thirteen hours
  // on, the earlier channels count as abandoned and a sixth claim finds a place.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 13 * 3_600_000);
  const { channelId } = await mediaPackageApi.claimChannel({});
  vi.mocked(Date.now).mockRestore();
  await expect(mediaPackageApi.ingestSegmentDirect(channelId, "../a.ts", new Blob())).rejects.toThrow(/^400/);

  await signIn("tess@harbour.example");
  expect(await mediaPackageApi.listChannels()).toEqual([]);
  await expect(mediaPackageApi.releaseChannel(channelId)).rejects.toThrow(/^404/);
  expect(await post("dam/playback-cookie", { damType: "mediapackage", assetId: channelId })).toMatchObject({
    statusCode: 404,
  });
  // Sent without any token, so it is refused before the channel is looked up.
  expect((await fetch(`/out/v1/${channelId}/index.m3u8`)).status).toBe(403);
});

test("a file is served to its last frame despite an expired URL and an end that was first served short", async () => {
  await control.setChannelFaults(IRIS, { shortEnd: "once" });
  // Refuses the second segment's upload once, as storage does with an expired URL. The file has to
  // succeed by a further attempt.
  await control.failBucket({ key: "stream1.ts", action: 403, times: 1 });
  const { channelId, error } = await buffer();
  expect(error).toBeUndefined();
  const { playlist, parts } = await download(channelId);
  expect(playlist).toContain("#EXT-X-ENDLIST");
  expect((await inspectFilm(parts)).frames.map(({ number }) => number)).toEqual(EVERY_FRAME);
  expect((await mediaPackageApi.getChannel(channelId)).directPlaybackUrl).toMatch(
    /index\.m3u8\?start=.+&end=/,
  );
});

test("a protected channel is served only encrypted, and whole with its key", async () => {
  const { channelId, error } = await buffer({ isDrm: true });
  expect(error).toBeUndefined();
  const { get, parts } = await download(channelId);
  // The token is valid here; the pushed name is simply not served for a protected channel.
  expect((await get("stream0.ts")).status).toBe(404);
  await expect(inspectFilm(parts)).rejects.toThrow();
  const { frames } = await inspectFilm([
    await decryptFilm(parts, (await control.contentKeyOf(IRIS, channelId)) ?? ""),
  ]);
  expect(frames.map(({ number }) => number)).toEqual(EVERY_FRAME);
  // From frame 0 to frame 249 are 249 steps of 0.04 s, which makes 9.96 s. Comparing the
  // difference leaves out any offset at which the film starts.
  expect((frames.at(-1)?.timeSec ?? 0) - (frames[0]?.timeSec ?? 0)).toBeCloseTo(9.96, 2);
});

test("a segment that is refused as too large fails the file, and nothing of it stays", async () => {
  await control.failBucket({ key: "stream2.ts", action: 413, times: 1 });
  expect((await buffer()).error).toContain(`"stream2.ts" is larger than MediaPackage's 20 MB`);
  // Polled, because the queue can show the error before the channel's folder is gone.
  await expect.poll(() => readdir(join(folder, "data/channels"))).toEqual([]);
  expect(await mediaPackageApi.listChannels()).toEqual([]);
});
