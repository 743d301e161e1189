import { expect, test } from "vitest";
import { enableOpusStereo, h264ProfileRank, injectStartBitrate, rewriteH264Profiles } from "./sdpRules";

const offer = [
  "m=audio 9 UDP/TLS/RTP/SAVPF 98",
  "a=rtpmap:98 opus/48000/2",
  "a=fmtp:98 minptime=10",
  "m=video 9 UDP/TLS/RTP/SAVPF 98 99",
  "a=rtpmap:98 VP9/90000",
  "a=fmtp:98 profile-id=0",
  "a=rtpmap:99 rtx/90000",
  "a=fmtp:99 apt=98",
  "",
].join("\r\n");

test("applies the start bitrate to video codecs only, also when audio uses the same payload number", () => {
  const changed = offer.replace("profile-id=0", "profile-id=0;x-google-start-bitrate=3000");
  expect(injectStartBitrate(offer, 2999.6)).toBe(changed);
  expect(injectStartBitrate(changed, 500)).toBe(changed);
  expect(injectStartBitrate(offer, 0)).toBe(offer);
});

test("switches Opus to stereo once", () => {
  const stereo = enableOpusStereo("a=rtpmap:111 opus/48000/2\r\na=fmtp:111 minptime=10\r\n");
  expect(stereo).toBe("a=rtpmap:111 opus/48000/2\r\na=fmtp:111 minptime=10;stereo=1;sprop-stereo=1\r\n");
  expect(enableOpusStereo(stereo)).toBe(stereo);
});

test("puts High profile with packetization first", () => {
  const lines = [
    "profile-level-id=42e01f;packetization-mode=1",
    "profile-level-id=64001f",
    "profile-level-id=640C1F;packetization-mode=1",
  ];
  expect(lines.map(h264ProfileRank)).toEqual([2, 1, 0]);
});

test.each([
  [
    "the nearest label that is taken",
    "640c1f",
    ["profile-level-id=64001f", "profile-level-id=42e01f"],
    "64001f",
  ],
  ["a label that is taken stays", "640c1f", ["profile-level-id=640c1f", "profile-level-id=64001f"], "640c1f"],
  ["baseline for High, when nothing else is listed", "640034", ["profile-level-id=42e01f"], "42e034"],
  ["the same for Safari's High", "640c1f", ["profile-level-id=42e01f"], "42e01f"],
  ["nothing fits", "42001f", ["profile-level-id=64001f"], "42001f"],
])("%s", (_rule, before, receiver, after) => {
  const sdp = (id: string) => `a=fmtp:96 level-asymmetry-allowed=1;profile-level-id=${id}\r\n`;
  expect(rewriteH264Profiles(sdp(before), receiver)).toBe(sdp(after));
});
