import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { encryptInit, encryptSegment } from "./commonEncryption";
import { decryptFilm } from "./inspectFilm";
import { runFfmpeg, words } from "./runFfmpeg";
import { fragmentedTestFilm, H264, HEVC_OPEN_GOP, VP9 } from "./testFilm";

const key = { id: randomBytes(16), secret: randomBytes(16) };

/** The checksums of a film's packets, video and audio. */
async function packetsOf(parts: Uint8Array[]): Promise<string[]> {
  const listing = await runFfmpeg(words("-v quiet -i - -c copy -f framemd5 -"), { input: parts });
  return (String(listing).match(/(?<=^\d,.*, )[\da-f]{32}/gm) ?? []).sort();
}

test.each([
  ["H.264 with several slices", `${H264} -slices 4 -qp 5`],
  ["HEVC", `${HEVC_OPEN_GOP} -qp 5`],
])("%s and its audio come back from FFmpeg with the key, and not without it", async (_codec, video) => {
  const { init, segment } = await fragmentedTestFilm({ seconds: 2, video });
  const encrypted = [encryptInit(init, key), encryptSegment(segment, init, key)];
  const [original, decrypted, undecrypted] = await Promise.all([
    packetsOf([init, segment]),
    decryptFilm(encrypted, key.secret.toString("hex")).then((film) => packetsOf([film])),
    packetsOf(encrypted),
  ]);
  expect(original.length).toBeGreaterThan(140);
  expect(decrypted).toEqual(original);
  expect(undecrypted.filter((packet) => original.includes(packet))).toEqual([]);
});

test("what cannot be encrypted is refused, never passed on in the clear", async () => {
  const [vp9, avc] = await Promise.all([
    fragmentedTestFilm({ seconds: 0.2, video: VP9 }),
    fragmentedTestFilm({ seconds: 1 }),
  ]);
  expect(() => encryptInit(vp9.init, key)).toThrow('"vp09" cannot be encrypted');
  expect(() => encryptSegment(Buffer.from("no fragment at all"), avc.init, key)).toThrow("no fragment");
  expect(() => encryptSegment(avc.segment.subarray(0, 3000), avc.init, key)).toThrow("outside its segment");
});
