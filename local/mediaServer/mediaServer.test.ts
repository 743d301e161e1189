/*
 * Builds RTP packets from a film that ffmpeg draws and encodes, sends them through the live
 * pipeline and checks what comes out. The packets stay grouped by frame, so a test can damage or
 * delay a chosen one. The first test joins the resulting fragments and counts the frames that
 * decode; the others drive a rendition, a share, its tracks or a timeline directly.
 */
import { expect, test, vi } from "vitest";
import { runFfmpeg, words } from "../media/runFfmpeg";
import { uint16s, uint32s } from "../media/writeBoxes";
import { opusInitSegment, type Part, PartCutter } from "./fragments";
import { LiveRendition } from "./liveRendition";
import { RtpTimeline } from "./rtpTimeline";
import { Share } from "./share";
import { ShareTracks } from "./shareTracks";

const FPS = 25;
const MTU = 1100;
const START_CODE = Buffer.from([0, 0, 0, 1]);
/**
 * NAL unit type of the access unit delimiter, which aud=1 puts in front of every frame.
 */
const DELIMITER = 9;

/** The RTP packets of each frame, as a browser sends them. */
async function encodeFrames(seconds: number, timeOf = (index: number) => index / FPS): Promise<Buffer[][]> {
  const film = await runFfmpeg([
    ...words(`-f lavfi -i testsrc2=s=640x360:r=${FPS}:d=${seconds} -c:v libx264 -tune zerolatency`),
    ...words(`-g ${FPS} -x264-params sliced-threads=0:aud=1:repeat-headers=1 -pix_fmt yuv420p -f h264 -`),
  ]);
  const units: Buffer[] = [];
  for (let at = film.indexOf(START_CODE); at >= 0; ) {
    const next = film.indexOf(START_CODE, at + 4);
    // Some units have a start code of three bytes, which ends the one before.
    units.push(...splitShort(film.subarray(at + 4, next < 0 ? undefined : next)));
    at = next;
  }
  const frames: Buffer[][] = [];
  for (const unit of units) {
    if (((unit[0] ?? 0) & 31) === DELIMITER) frames.push([]);
    else frames.at(-1)?.push(...payloadsOf(unit));
  }
  // So close to 65,535 that the number wraps to 0 at the 37th packet.
  let sequence = 65_500;
  return frames.map((payloads, index) =>
    payloads.map((payload, place) => {
      const marker = place === payloads.length - 1 ? 0x80 : 0;
      // Timestamps start 0.1 s below zero. At an even 25 fps, frame 2 is at -1800 and frame 3 at
      // 1800, so the 32-bit value wraps early.
      const header = [
        uint16s(0x8060 | marker, sequence++ & 0xffff),
        uint32s(Math.round(-9000 + timeOf(index) * 90_000), 1),
      ];
      return Buffer.concat([...header, payload]);
    }),
  );
}

function splitShort(unit: Buffer): Buffer[] {
  const at = unit.indexOf(START_CODE.subarray(1));
  return at < 0 ? [unit] : [unit.subarray(0, at), ...splitShort(unit.subarray(at + 3))];
}

/**
 * A unit that fits goes out whole, a longer one as fragments of type 28 (FU-A). Its header byte is
 * not copied but spread over the two bytes before each piece, so the loop starts at 1. With 2500
 * bytes the pieces begin at 1, 1101 and 2201, flagged 0x80 for the start, nothing, and 0x40 for
 * the end.
 */
function payloadsOf(unit: Buffer): Buffer[] {
  if (unit.length <= MTU) return [unit];
  const [header = 0] = unit;
  const pieces: Buffer[] = [];
  for (let at = 1; at < unit.length; at += MTU) {
    const flags = (at === 1 ? 0x80 : 0) | (at + MTU >= unit.length ? 0x40 : 0);
    const indicator = Buffer.from([(header & 0xe0) | 28, flags | (header & 31)]);
    pieces.push(Buffer.concat([indicator, unit.subarray(at, at + MTU)]));
  }
  return pieces;
}

function receive(packets: Buffer[]) {
  const bytes: Buffer[] = [];
  const parts: Part[] = [];
  const tracks = new ShareTracks({
    setInit: (init) => bytes.push(init),
    add(part) {
      parts.push(part);
      bytes.push(part.bytes);
    },
  });
  for (const packet of packets) tracks.addVideo(packet);
  return { bytes, parts };
}

/** Fails when the decoder reports any damage. */
async function countDecodedFrames(bytes: Buffer[]): Promise<number> {
  const listing = await runFfmpeg(words("-i - -fps_mode passthrough -f framemd5 -"), { input: bytes });
  return String(listing).match(/^0,/gm)?.length ?? 0;
}

test("a damaged frame is dropped with all that build on it, and nothing else is", async () => {
  const frames = await encodeFrames(4);
  // Overwrites the sequence numbers in bytes 2 and 3, so that a missing packet shows only in the
  // frame itself.
  const renumbered = (packets: Buffer[]) =>
    packets.map((packet, index) =>
      Buffer.concat([packet.subarray(0, 2), uint16s((65_500 + index) & 0xffff), packet.subarray(4)]),
    );
  // The browser cut the last frame before a key frame short, and left no gap in the numbers.
  const cutShort = renumbered(
    frames.flatMap((packets, index) => (index === 2 * FPS - 1 ? packets.slice(0, -1) : packets)),
  );
  // Frame 30 loses its first packet. Key frames come every 25, so frames 30 to 49 are lost: 20,
  // which is FPS - 5.
  const lost = frames.flatMap((packets, index) => (index === FPS + 5 ? packets.slice(1) : packets));
  // The last part waits for the next frame.
  const whole = receive(frames.flat());
  const held = 4 * FPS - (await countDecodedFrames(whole.bytes));
  expect(held).toBeLessThan(8);
  expect(await countDecodedFrames(receive(cutShort).bytes)).toBe(4 * FPS - held - 1);
  expect(await countDecodedFrames(receive(lost).bytes)).toBe(4 * FPS - held - (FPS - 5));
  expect(whole.parts.every(({ seconds }) => seconds > 0 && seconds <= 0.25)).toBe(true);
});

test("a playlist request is held for its part, and there is nothing once the share has ended", async () => {
  const rendition = new LiveRendition({ name: "audio", startedAt: () => 0 });
  rendition.setInit(opusInitSegment());
  const cutter = new PartCutter(48_000, (part) => rendition.add(part));
  let time = 0;
  // Each packet is 960 ticks, or 20 ms, and the time carries on between calls: 0.9 s makes 45
  // packets.
  const send = (seconds: number) => {
    for (const end = time + seconds * 48_000; time < end; time += 960)
      cutter.add({ time, isKey: true, data: Buffer.from([1]) });
  };
  let first: string | undefined;
  const starting = rendition.playlist({}).then((text) => {
    first = text;
  });
  send(0.9);
  await Promise.resolve();
  expect(first, "a player needs a whole segment to start").toBeUndefined();
  send(0.6);
  await starting;
  expect(first).toContain("audio_0.mp4");

  const next = rendition.playlist({ sequence: 1, part: 3 });
  send(0.8);
  expect(await next).toContain('URI="audio_1_3.mp4"');
  // Without a part, the request waits until segment 9 is complete. Here the end of the share
  // releases it.
  const held = rendition.playlist({ sequence: 9 });
  rendition.end();
  expect(await held).toBeUndefined();
  expect(rendition.file("audio_0.mp4")).toBeUndefined();
});

test("a viewer's marked copy goes on after a frame that lasted for seconds", async () => {
  // From frame 75 on, times are 5 s later, so frame 74 lasts 5.04 s.
  const frames = await encodeFrames(20, (index) => index / FPS + (index < 3 * FPS ? 0 : 5));
  const share = new Share({ hasAudio: false });
  const send = (from: number, to: number) => {
    for (const packet of frames.slice(from * FPS, to * FPS).flat()) share.tracks.addVideo(packet);
  };
  const hasSegment = async (number: number) => {
    const playlist = await share.readMarked({ id: "noel", name: "Noel" }, "video.m3u8", {});
    // Parts have a second number in their names, so this finds only a complete segment, after
    // which the next has begun.
    return String(playlist?.body).includes(`video_${number}.mp4`);
  };
  send(0, 3);
  await vi.waitFor(async () => expect(await hasSegment(1)).toBe(true));
  let second = 3;
  await vi.waitFor(async () => {
    if (second < 20) send(second, ++second);
    expect(await hasSegment(4)).toBe(true);
  });
  share.end();
});

test("a sound whose page stood still for three seconds is heard again", async () => {
  const frames = await encodeFrames(9);
  const sound = Buffer.from("a packet of sound");
  const parts: Part[] = [];
  const tracks = new ShareTracks(
    { setInit() {}, add() {} },
    { setInit() {}, add: (part) => void parts.push(part) },
  );
  vi.useFakeTimers();
  // Each turn is 20 ms. At packet 300 the sound's timestamps go on where they stood, 3 s behind,
  // and its packets are left out as too late. Once that has lasted more than 500 ms, at packet
  // 326, the timeline moves its start by 3 s and the sound fits the video again.
  for (let packet = 0; packet < 450; packet++) {
    if (packet % 2 === 0) for (const piece of frames[packet / 2] ?? []) tracks.addVideo(piece);
    const isStill = packet >= 150 && packet < 300;
    const timestamp = (packet < 150 ? packet : packet - 150) * 960;
    if (!isStill) tracks.addAudio(Buffer.concat([uint16s(0x8060, packet), uint32s(timestamp, 1), sound]));
    vi.advanceTimersByTime(20);
  }
  vi.useRealTimers();
  expect(parts.slice(-5).every(({ bytes }) => bytes.includes(sound))).toBe(true);
});

test("a frame that takes two seconds to arrive is no standstill of its sender", () => {
  const timeline = new RtpTimeline(90_000);
  // All three have the same timestamp, so only the first is measured. Otherwise 700 would count as
  // late, and 2000, coming 1300 ms after it, would move the start to 2000.
  for (const now of [0, 700, 2000]) timeline.read(Buffer.alloc(12), now);
  expect(timeline.startedAt).toBe(0);
});
