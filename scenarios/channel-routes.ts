import { join } from "node:path";
import { decryptFilm, inspectFilm } from "../local/media/inspectFilm";
import { H264, HEVC_OPEN_GOP, PRORES, type TestFilmOptions, writeTestFilm } from "../local/media/testFilm";
import type { RouteOptions } from "./pages/channel-routes/main";
import { assert } from "./support/expect";
import type { Harness } from "./support/harness";
import { scenario } from "./support/scenario";
import { signIn } from "./support/signIn";

interface Route extends TestFilmOptions, RouteOptions {
  isEncoded?: boolean;
  /** The channel first serves the end short. */
  needsRepair?: boolean;
}

/** Each has a person's channels, and so that person's faults, to itself. They run side by side. */
const LANES: Record<string, Record<string, Route>> = {
  "iris@example.com": {
    copy: {},
    "chunked-pcm": { audio: "-c:a pcm_s16le", sizeThreshold: 1 },
    prores: { video: PRORES, isEncoded: true },
    "silent-one-keyframe": { seconds: 11, video: `${H264} -g 999`, audio: false, isEncoded: true },
    "audio-ends-early": { audioSeconds: 3 },
  },
  "tess@harbour.example": {
    fragmented: { container: "-movflags empty_moov+frag_keyframe" },
    "open-gop-hevc": { video: HEVC_OPEN_GOP, isEncoded: true },
    "short-tail": { seconds: 11.4 },
    "short-tail-protected": { seconds: 11.4, isDrm: true },
    "short-end": { needsRepair: true },
  },
};

export default scenario("channel-routes", async (harness) => {
  const folder = await harness.temporaryFolder();
  await Promise.all(Object.entries(LANES).map(([who, routes]) => playLane(harness, who, routes, folder)));
});

async function playLane(harness: Harness, who: string, routes: Record<string, Route>, folder: string) {
  const { origin, control } = harness;
  const page = await (await harness.person()).newPage();
  await signIn(harness, page.context(), who);
  await page.goto(`${origin}/scenarios/channel-routes/index.html`);

  for (const [name, route] of Object.entries(routes)) {
    const { seconds = 10, isDrm, sizeThreshold } = route;
    await control.setChannelFaults(who, route.needsRepair ? { shortEnd: "once" } : {});
    await page
      .getByLabel("Video file")
      .setInputFiles(await writeTestFilm(join(folder, `${name}.mov`), { ...route, seconds }));
    const channel = await page.evaluate((options) => window.bufferPickedFile(options), {
      isDrm,
      sizeThreshold,
    });
    assert.deepEqual([channel.mode, channel.degraded], [route.isEncoded ? "transcode" : "remux", []], name);

    const data = { damType: "mediapackage", assetId: channel.channelId };
    await page.request.post(`${origin}/api/v1/dam/playback-cookie`, { data });
    const download = async (path: string) =>
      (await page.request.get(new URL(path, channel.directPlaybackUrl).href)).body();
    const playlist = String(await download("stream.m3u8"));
    assert.ok(playlist.includes("#EXT-X-ENDLIST"), `${name}: the playlist is open`);
    const parts = await Promise.all((playlist.match(/\w+\.(mp4|m4s|ts)\b/g) ?? []).map(download));
    const key = await control.contentKeyOf(who, channel.channelId);
    const { frames } = await inspectFilm(key ? [await decryptFilm(parts, key)] : parts);

    // The last frame may be held.
    const count = Math.round(seconds * 25);
    const expected = Array.from({ length: Math.max(count, frames.length) }, (_, index) =>
      Math.min(index, count - 1),
    );
    assert.equal(frames.map(({ number }) => number).join(), expected.join(), name);
  }
}
