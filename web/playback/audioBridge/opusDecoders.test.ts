import { expect, test } from "vitest";
import { createCompiledOpusDecoder, type DecodedAudio } from "./opusDecoders";

test("the compiled decoder returns as much audio as a packet lasts", async () => {
  const heard: DecodedAudio[] = [];
  const config = {
    trackId: 1,
    timescale: 48_000,
    sampleRate: 48_000,
    channelCount: 2,
    preSkip: 0,
    outputGain: 0,
  };
  const decoder = await createCompiledOpusDecoder(
    config,
    (audio) => heard.push(audio),
    () => import("opus-decoder"),
  );
  const silence = Uint8Array.of(0xf8, 0xff, 0xfe);
  decoder.decode({ ptsSeconds: 3, durationSeconds: 0.02, bytes: silence });
  decoder.close();
  decoder.close();
  expect(heard).toMatchObject([{ ptsSeconds: 3, sampleRate: 48_000 }]);
  expect(heard[0]?.channels.map(({ length }) => length)).toEqual([960, 960]);
});
