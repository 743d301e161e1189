import { expect, test } from "vitest";
import { orderCodecs } from "./senderSettings";

test("H.264 goes first by profile, then VP9, then the rest in the platform's order", () => {
  const codec = (name: string, sdpFmtpLine = "") => ({
    mimeType: `video/${name}`,
    clockRate: 90_000,
    sdpFmtpLine,
  });
  const [vp8, vp9, rtx] = [codec("VP8"), codec("VP9"), codec("rtx")];
  const baseline = codec("H264", "packetization-mode=1;profile-level-id=42e01f");
  const high = codec("H264", "packetization-mode=1;profile-level-id=640032");
  expect(orderCodecs([vp8, vp9, baseline, rtx, high], ["h264", "VP9"])).toEqual([
    high,
    baseline,
    vp9,
    vp8,
    rtx,
  ]);
});
