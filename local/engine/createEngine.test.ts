/*
 * Runs the engine against a real gateway, with a viewer in the room and a numbered clip as the
 * source. Two independent readings tell which frame arrived: the time in the trailer of the
 * encoded data, and the number drawn into the decoded picture. The tests share one engine,
 * connection and viewer and run in order: the first selects the clip that the later ones go on
 * playing, and the last stops the stream. Only the size test uses an engine of its own.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { RTCRtpCodecParameters, RTCPeerConnection as RtpConnection } from "werift";
import { type PtsTrailer, readPtsTrailer } from "../../web/webrtc/frames/ptsTrailer";
import { joinGateway, type RoomClient } from "../gateway/roomClient";
import { type Gateway, startGateway } from "../gateway/startGateway";
import { createEngine } from "./createEngine";
import type { Picture } from "./picture";
import { numberOfFrame } from "./testPicture";
import { writeNumberedClip } from "./writeNumberedClip";
import { RTCAudioSink, RTCPeerConnection, RTCVideoSink } from "./wrtc";

const SIZE = { width: 640, height: 360 };
const FPS = 30;
const FRAMES = 90;

/**
 * The engine and the clip are shared by the tests; `afterAll` closes the connection and removes
 * the folder.
 */
const dir = mkdtempSync(path.join(tmpdir(), "engine-"));
const clip = path.join(dir, "numbered [1].mp4");
const engine = createEngine();
let gateway: Gateway;
let client: RoomClient;
let viewer: Awaited<ReturnType<typeof readTrailers>>;

/**
 * Joins first, because the engine's candidates go out through this client, and sets both handlers
 * before `createOffer`, so that what gathering yields finds them in place.
 */
async function publishInto(room: number, pin: string): Promise<void> {
  client = await joinGateway(gateway.wsUrl, gateway.signToken());
  await client.ask({ request: "join", room, pin, ptype: "publisher", display: "Test" });
  engine.setOnIceCandidate((candidate) => client.trickle(candidate));
  engine.setOnIceGatheringComplete(() => client.trickle(null));
  const offer = { type: "offer", sdp: await engine.createOffer() } as const;
  const { jsep } = await client.ask({ request: "configure", audio: true, video: true }, offer);
  await engine.setRemoteAnswer(jsep?.sdp ?? "");
  engine.startStreaming();
}

/** A viewer that decodes nothing. It notes the frame that each trailer names, and null for a frame without one. */
async function readTrailers(room: number, pin: string) {
  const subscriber = await joinGateway(gateway.wsUrl, gateway.signToken());
  const codec = (mimeType: string, clockRate: number) => [new RTCRtpCodecParameters({ mimeType, clockRate })];
  const codecs = { video: codec("video/VP9", 90_000), audio: codec("audio/opus", 48_000) };
  const connection = new RtpConnection({ iceServers: [], codecs });
  const frames: (number | null)[] = [];
  connection.onTrack.subscribe((track) => {
    // The marker bit is set on the last packet of a video frame, and the trailer sits at the end
    // of the frame's data. One entry is noted per frame this way, without putting its packets
    // together.
    track.onReceiveRtp.subscribe(({ header, payload }) => {
      if (track.kind !== "video" || !header.marker) return;
      const trailer = {} as PtsTrailer;
      // Turns seconds into a frame number: 1.5 s at 30 frames per second is 45. Rounding takes up
      // the small error of the division.
      frames.push(readPtsTrailer(payload, trailer) ? Math.round(trailer.pts * FPS) : null);
    });
  });
  // The feed has an id to subscribe to only once the gateway lists the participant as publishing,
  // so this polls until then.
  const feed = await vi.waitUntil(
    async () => (await gateway.listParticipants(room)).find(({ isPublishing }) => isPublishing)?.id,
  );
  const { jsep } = await subscriber.ask({
    request: "join",
    room,
    pin,
    ptype: "subscriber",
    streams: [{ feed }],
  });
  // The roles are swapped for a subscriber: the gateway offers, the viewer answers, and `start`
  // carries that answer back.
  await connection.setRemoteDescription({ type: "offer", sdp: jsep?.sdp ?? "" });
  await connection.setLocalDescription(await connection.createAnswer());
  await subscriber.ask({ request: "start" }, { type: "answer", sdp: connection.localDescription?.sdp ?? "" });
  return {
    frames,
    async leave() {
      subscriber.leave();
      await connection.close();
    },
  };
}

/**
 * Both read anew on each call, which lets `waitFor` poll them.
 */
const playback = () => engine.getStatus().source?.video?.playback;
const seen = () => viewer.frames.at(-1);
const soon = { interval: 20 };

beforeAll(async () => {
  writeNumberedClip(clip, FRAMES, String(FPS));
  gateway = await startGateway();
  const room = await gateway.createRoom({ pin: "7" });
  engine.initialize({
    logLevel: "info",
    streaming: { roomId: "" },
    video: { codec: "vp9", ...SIZE, fps: FPS, bitrate: 2_000_000 },
    audio: { enabled: true },
  });
  // A screen goes first, so the viewer has frames without a trailer before the clip is chosen.
  // Publishing must come before `readTrailers`, which waits for a publisher.
  engine.selectScreenSource(0);
  await publishInto(room, "7");
  viewer = await readTrailers(room, "7");
});

afterAll(async () => {
  await viewer.leave();
  client.leave();
  await engine.closePeerConnection();
  await gateway.stop();
  rmSync(dir, { recursive: true });
});

test("a file's frames carry their time to the viewer, and a screen's carry none", async () => {
  await vi.waitFor(() => expect(viewer.frames.length).toBeGreaterThan(5), soon);
  // The set folds all frames so far into their distinct values: a single null means that none had
  // a trailer.
  expect(new Set(viewer.frames)).toEqual(new Set([null]));
  expect(engine.selectFileSource(clip)).toBe(true);
  expect(playback()).toMatchObject({ currentTime: 0, isPlaying: false, duration: FRAMES / FPS });
  await vi.waitFor(() => expect(seen()).toBe(0), soon);

  engine.seekTo(1.5);
  // Right after the command the status still gives the former position; the next line waits for
  // the new one.
  expect(playback()?.currentTime).toBe(0);
  await vi.waitFor(() => expect(playback()?.currentTime).toBeCloseTo(1.5, 3), soon);
  await vi.waitFor(() => expect(seen()).toBe(45), soon);
  // Steps count from the sought frame 45: one forward gives 46, two back from there give 44.
  engine.stepForward();
  await vi.waitFor(() => expect(seen()).toBe(46), soon);
  engine.stepBackward();
  engine.stepBackward();
  await vi.waitFor(() => expect(seen()).toBe(44), soon);

  engine.setVideoBitrate(1_000_000); // negotiates anew under the running stream
  engine.resumePlayback();
  // Looping is off, so the clock stops by itself at the end. The frames are numbered from 0, so
  // the last of 90 is 89.
  await vi.waitFor(() => expect(playback()?.isPlaying).toBe(false), soon);
  await vi.waitFor(() => expect(seen()).toBe(FRAMES - 1), soon);
  // From the first frame 45 on, neither the steps, the new bitrate nor the playback may yield a
  // frame without its time.
  expect(viewer.frames.slice(viewer.frames.indexOf(45))).not.toContain(null);
});

test("the preview on this machine shows the same video as the room, and plays the audio", async () => {
  const page = new RTCPeerConnection({ iceServers: [] });
  page.addTransceiver("video", { direction: "recvonly" });
  page.addTransceiver("audio", { direction: "recvonly" });
  let previewed: number | undefined;
  let sink: InstanceType<typeof RTCVideoSink> | undefined;
  let loudest = 0;
  let audioSink: InstanceType<typeof RTCAudioSink> | undefined;
  page.ontrack = ({ track }) => {
    if (track.kind === "audio") {
      audioSink = new RTCAudioSink(track);
      // Keeps the highest sample heard so far. It never falls, so the silence must be checked
      // before playback is resumed.
      audioSink.ondata = ({ samples }: { samples: Int16Array }) => {
        loudest = Math.max(loudest, ...samples);
      };
      return;
    }
    sink = new RTCVideoSink(track);
    // Reads the number out of the decoded picture, since this side looks at pixels and not at
    // trailers.
    sink.onframe = ({ frame }: { frame: Picture }) => {
      previewed = numberOfFrame(frame);
    };
  };
  const offer = await page.createOffer();
  await page.setLocalDescription(offer);
  const reply = await new Promise<string>((resolve, reject) =>
    engine.handleLocalOffer(offer.sdp ?? "", "page", (error, text) => (text ? resolve(text) : reject(error))),
  );
  await page.setRemoteDescription({ type: "answer", sdp: JSON.parse(reply).answerSdp });
  engine.seekTo(1);
  // Both ways must agree on the same moment: 1 s is frame 30 in the pixels of the preview and in
  // the trailer of the room.
  await vi.waitFor(() => expect([previewed, seen()]).toEqual([30, 30]), soon);
  expect(engine.getStatus().publishers).toEqual({ janus: "publishing", local: "connected" });
  // The clip is paused so far, so nearly nothing may be heard; samples reach up to 32767.
  expect(loudest).toBeLessThan(10);
  engine.resumePlayback();
  await vi.waitFor(() => expect(loudest).toBeGreaterThan(1_000), soon);

  engine.disconnectLocalClient("page");
  expect(engine.getStatus().publishers?.local).toBe("disconnected");
  sink?.stop();
  audioSink?.stop();
  page.close();
});

test("the status tells the size that is sent, not the one that was asked for", () => {
  const other = createEngine();
  // Twice the limit's height halves both sides: 3840x2160 becomes 1920x1080. The clip is smaller
  // than that limit, so it keeps its own 640x360.
  other.setVideoResolution(3840, 2160);
  expect(other.getStatus().output?.video).toMatchObject({ width: 1920, height: 1080 });
  other.selectFileSource(clip);
  expect(other.getStatus().output?.video).toMatchObject(SIZE);
});

test("after a stop nothing more is sent, though the source goes on", async () => {
  // Adds up the packets of all outbound streams, audio as well as video.
  const packetsSent = async () =>
    (JSON.parse(await engine.getPublisherStatsReport()) as { type: string; packetsSent: number }[])
      .filter(({ type }) => type === "outbound-rtp")
      .reduce((sum, entry) => sum + entry.packetsSent, 0);
  // Without the loop the clip of 3 s could end during the test, and the last check would fail.
  engine.setLoop(true);
  engine.resumePlayback();
  const before = await packetsSent();
  await vi.waitFor(async () => expect(await packetsSent()).toBeGreaterThan(before + 20), soon);

  engine.stopStreaming();
  // A busy machine still encodes frames that were handed over before, and viewers ask for lost packets again.
  await vi.waitFor(async () => {
    // Two equal counts 700 ms apart mean that sending has ended. If they differ, `waitFor` takes a
    // fresh pair.
    const after = await packetsSent();
    await new Promise((resolve) => setTimeout(resolve, 700));
    expect(await packetsSent()).toBe(after);
  });
  expect(playback()?.isPlaying).toBe(true);
});
