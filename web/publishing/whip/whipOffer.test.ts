/*
 * Checks the steps that make a screenshare ready for the media server: where the picture sits in
 * its frame, the URL built from a seat, the order of the codecs and the edits to the SDP. User
 * agents, the origin and codec lists are passed in as plain values, so the cases don't depend on
 * the browser they run in. Seats and codecs are partial objects cast to the real types.
 */
import { expect, it, test } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { letterboxRect } from "./framePump";
import {
  browserTraits,
  ingestOf,
  prepareOffer,
  screenshareVideoCodecs,
  withoutMdnsCandidates,
} from "./whipOffer";

const MAC_CHROME = browserTraits("Mozilla/5.0 (Macintosh) AppleWebKit/537.36 Chrome/150.0 Safari/537.36");
const SAFARI = browserTraits("Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 Version/18.0 Safari/605.1.15");

// The expected rectangle is centred and keeps the source's shape. For 1280×1024 the height sets
// the scale, 1080 / 1024, so the width becomes 1350 and the remaining 570 pixels are split into
// 285 a side.
test.each([
  ["a larger screen is scaled down", [2560, 1440], [0, 0, 1920, 1080]],
  ["a square window gets bars at its sides", [1280, 1024], [285, 0, 1350, 1080]],
  ["a small window fills the frame", [1440, 900], [96, 0, 1728, 1080]],
  ["a source without a size takes the whole frame", [0, 720], [0, 0, 1920, 1080]],
])("%s", (_rule, [sourceWidth = 0, sourceHeight = 0], [x, y, width, height]) => {
  expect(letterboxRect(sourceWidth, sourceHeight, 1920, 1080)).toEqual({ x, y, width, height });
});

const seat = (fields: Partial<PublisherSeat>) =>
  ({
    video_room_id: 7,
    stream_id: 42,
    server: { wsUrl: "wss://media.example/janus/eu-west-3/203.0.113.7" },
    ...fields,
  }) as unknown as PublisherSeat;

// The path of `wsUrl` is read from its end, so the leading `janus` segment plays no part.
it("posts the offer to the seat's media server on the page's own origin", () => {
  expect(ingestOf(seat({ whip_token: "a b" }), "https://app.example")).toEqual({
    url: "https://app.example/mediamtx/eu-west-3/203.0.113.7/whip/42/whip?whip_token=a%20b",
    streamId: "42",
    serverIp: "203.0.113.7",
    region: "eu-west-3",
  });
  expect(() => ingestOf(seat({ stream_id: undefined }), "")).toThrow("carried no stream_id");
});

const h264 = (profile: string) => ({
  mimeType: "video/H264",
  clockRate: 90_000,
  sdpFmtpLine: `packetization-mode=1;profile-level-id=${profile}`,
});

// The second byte of the profile tells the two `42` entries apart: `e0` has bit 0x40 set and
// counts as better than baseline, `00` has not and goes last.
test.each([
  ["by profile in desktop Chrome", MAC_CHROME, ["640c1f", "4d001f", "42e01f", "42001f"]],
  ["as listed elsewhere, baseline last", SAFARI, ["42e01f", "4d001f", "640c1f", "42001f"]],
])("offers H.264 alone, %s", (_rule, browser, order) => {
  const codecs = [
    { mimeType: "video/VP8", clockRate: 90_000 },
    { mimeType: "video/rtx", clockRate: 90_000 },
    ...["42e01f", "4d001f", "42001f", "640c1f"].map(h264),
  ];
  const listed =
    browser === SAFARI ? [codecs[0], codecs[1], codecs[2], codecs[3], codecs[5], codecs[4]] : codecs;
  const offered = screenshareVideoCodecs(listed as RTCRtpCodec[], browser);
  // `video/rtx` has no fmtp line and shows up by its MIME type, as VP8 would if it were let
  // through.
  expect(offered.map(({ sdpFmtpLine, mimeType }) => sdpFmtpLine?.slice(-6) ?? mimeType)).toEqual([
    ...order,
    "video/rtx",
  ]);
});

const OFFER = [
  "a=rtpmap:111 opus/48000/2",
  "a=fmtp:111 minptime=10;useinbandfec=1",
  "a=fmtp:102 profile-level-id=42e01f",
  "a=candidate:1 1 udp 1 0f1e.local 9 typ host",
  "a=candidate:2 1 udp 1 198.51.100.4 9 typ srflx",
  "",
].join("\r\n");

it("asks for stereo, and hints at the bitrate to Chrome on a Mac only", () => {
  // The start bitrate is 0.6 × 8,000,000 / 1000 = 4800; the maximum of 20000 is a constant and
  // doesn't follow the argument.
  const mac = prepareOffer(OFFER, 8_000_000, MAC_CHROME);
  expect(mac).toContain("useinbandfec=1;stereo=1;sprop-stereo=1\r\n");
  expect(mac).toContain(
    "42e01f;x-google-min-bitrate=1000;x-google-start-bitrate=4800;x-google-max-bitrate=20000\r\n",
  );
  expect(prepareOffer(OFFER, 8_000_000, SAFARI)).not.toContain("x-google");
  expect(withoutMdnsCandidates(OFFER).match(/a=candidate:\d/g)).toEqual(["a=candidate:2"]);
});
