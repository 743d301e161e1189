/*
 * Plays a video file into a writable stream of frames, paced by clock anchors that come in by
 * message. `init` has the file opened and checked, then starts a `PacedFrameDecoder`, which gets
 * its samples from a block reader and hands its frames to `write`. There each accepted frame is
 * copied under a new timestamp and queued behind the former one. Anchors are shifted by `lead`
 * before the engine sees them, and clock messages that come before there is an engine wait in
 * `earlyMessages`.
 */
import { errorMessage } from "../../lib/errorMessage";
import { describeSourceMedia } from "../../media/container/describeSourceMedia";
import { parseMoov } from "../../media/container/parseMoov";
import { changesDescription } from "../../media/container/sampleTable";
import { readMoov, scanTopLevelAtoms } from "../../media/container/scanTopLevelAtoms";
import { readRange } from "../../media/container/sourceFile";
import { hasTransformedVideoTrack } from "../../media/container/trackMatrix";
import {
  type ClockAnchor,
  type DecoderAdapter,
  type DecoderCallbacks,
  PacedFrameDecoder,
} from "../filePlayer/decoder/pacedFrameDecoder";
import type { ReadSample } from "../filePlayer/decoder/sampleReadAhead";
import { buildVideoSampleTable } from "../filePlayer/decoder/videoSampleTable";
import type {
  ClockMessage,
  InitMessage,
  Verdict,
  WebCodecsWorkerMessage,
  WebCodecsWorkerNotice,
} from "../filePlayer/decoder/workerMessages";
import { WriteClock } from "../filePlayer/decoder/writeClock";
import type { DrawNote, MatchNotice } from "../stamping/ptsTrailerWriter";
import { ClockLead, wallNowMs } from "../wallClock";

const MAX_WRITES_IN_FLIGHT = 2;
const READ_BLOCK_BYTES = 1024 * 1024;
const STATS_INTERVAL_MS = 10_000;

let engine: PacedFrameDecoder | null = null;
let writer: WritableStreamDefaultWriter<VideoFrame> | null = null;
let drawPort: MessagePort | null = null;
let writesInFlight = 0;
const clock = new WriteClock();
let lastWrite: Promise<unknown> = Promise.resolve();
const earlyMessages: ClockMessage[] = [];
const lead = new ClockLead();

const post = (notice: WebCodecsWorkerNotice) => self.postMessage(notice);

self.addEventListener("message", ({ data }: MessageEvent<WebCodecsWorkerMessage>) => {
  // Learned before the message is dispatched, so that the anchor it carries is already converted
  // with the updated lead.
  if ("anchor" in data) lead.learn(data.anchor.wallMs, wallNowMs());
  if (data.type === "init") void init(data);
  else if (data.type === "draw-port") takeDrawPort(data.port);
  else if (data.type === "dispose") dispose();
  else followClock(data);
});

function takeDrawPort(port: MessagePort): void {
  drawPort = port;
  // A new port counts as unmatched until its other side reports a match.
  clock.isMatched = false;
  port.onmessage = ({ data }: MessageEvent<MatchNotice>) => {
    // A replaced port can still deliver a notice, which must not change the state that belongs to
    // its successor.
    if (port === drawPort) clock.isMatched = data.isMatched;
  };
}

const onOwnClock = (anchor: ClockAnchor): ClockAnchor => ({ ...anchor, wallMs: anchor.wallMs + lead.ms });

function followClock(message: ClockMessage): void {
  if (!engine) earlyMessages.push(message);
  else if (message.type === "seek") engine.seek(message.gen, onOwnClock(message.anchor));
  else engine.setAnchor(onOwnClock(message.anchor));
}

async function init(message: InitMessage): Promise<void> {
  // An exception while opening becomes a refusal, so `ready` is posted for a broken file as well.
  const verdict = await openFile(message).catch(
    (error): Verdict => ({ ok: false, reason: errorMessage(error) }),
  );
  post({ type: "ready", ...verdict });
  const running = engine;
  if (!running) return;
  setInterval(() => post({ type: "stats", stats: running.getStats() }), STATS_INTERVAL_MS);
  running.start();
  // Only promise callbacks run between the creation of the engine and this replay, so no newer
  // message can overtake the held ones. Their anchors are converted now, with the latest lead.
  for (const early of earlyMessages.splice(0)) followClock(early);
}

async function openFile({ file, writable, targetFps, anchor, displaySize }: InitMessage): Promise<Verdict> {
  const scan = await scanTopLevelAtoms(file);
  if (!scan.moov) return { ok: false, reason: "no moov" };
  if (scan.isFragmented) return { ok: false, reason: "fragmented" };
  const moov = await readMoov(file, scan.moov);
  const parsed = await parseMoov(moov);
  const sourceMedia = {
    ...describeSourceMedia({ parsed, fileName: file.name, fileSize: file.size }),
    hasAudioTrack: parsed.audioTrack !== null,
  };
  // From here on a refusal also carries what was learned about the media; the two earlier ones
  // come before anything is parsed.
  const refuse = (reason: string): Verdict => ({ ok: false, reason, sourceMedia });

  if (hasTransformedVideoTrack(moov)) return refuse("rotated / transformed video track");
  if (parsed.videoTrack?.edits) return refuse("several edits");
  if (parsed.videoTrack && changesDescription(parsed.videoTrack)) return refuse("several descriptions");
  const table = buildVideoSampleTable(parsed.videoTrack, moov);
  if (!table) return refuse(`codec ${parsed.videoTrack?.codecFourCC ?? "none"}`);
  const { codec, description, width, height, bitDepth } = table;
  if (bitDepth > 8) return refuse(`${bitDepth}-bit ${codec}`);
  const config = {
    ...{ codec, description, codedWidth: width, codedHeight: height },
    displayAspectWidth: displaySize.width,
    displayAspectHeight: displaySize.height,
  };
  // An invalid config makes this call reject. Turned into null, it ends as an ordinary refusal
  // that keeps `sourceMedia`.
  const support = await VideoDecoder.isConfigSupported(config).catch(() => null);
  if (!support?.supported) return refuse(`unsupported ${codec}`);

  // Taking the writer locks the stream, so it waits until the last check has passed: a refused
  // file leaves `writable` unlocked.
  writer = writable.getWriter();
  engine = new PacedFrameDecoder<VideoFrame>(
    {
      table,
      targetFps,
      createDecoder: (callbacks) => createDecoder(config, callbacks),
      readSample: createBlockReader(file),
      write,
      onLanded: (gen, pts) => post({ type: "landed", gen, pts }),
      onError: (message) => post({ type: "error", message }),
      onUnreadable: () => post({ type: "unreadable" }),
      now: wallNowMs,
    },
    onOwnClock(anchor),
  );
  return { ok: true, codec, width, height, sourceMedia };
}

/** Each read of a file is a round trip to the browser's process, so neighbouring samples share one. */
function createBlockReader(file: File): ReadSample {
  // Holds the promise rather than the bytes, so a second read that falls within the block joins
  // the one under way.
  let block: { start: number; end: number; bytes: Promise<Uint8Array> } | null = null;
  return async (offset, size) => {
    // A sample must lie wholly within the block. With a block from 0 to 1,048,576, a sample of
    // 2,000 bytes at 1,048,000 ends beyond it, and a new block starts at 1,048,000.
    if (!block || offset < block.start || offset + size > block.end) {
      const end = offset + Math.max(size, READ_BLOCK_BYTES);
      block = { start: offset, end, bytes: readRange(file, offset, end) };
    }
    // Taken before the await: another call may replace `block` meanwhile, and the slice must be
    // reckoned from the start of the block these bytes belong to.
    const { start, bytes } = block;
    try {
      return (await bytes).slice(offset - start, offset - start + size);
    } catch (error) {
      // Without this, the rejected promise would answer every later read within the same range.
      block = null;
      throw error;
    }
  };
}

/**
 * Wraps a decoder that can be replaced, so the engine keeps one adapter across errors. Each
 * replacement gets the same callbacks from `open`.
 */
function createDecoder(config: VideoDecoderConfig, callbacks: DecoderCallbacks<VideoFrame>): DecoderAdapter {
  function open(): VideoDecoder {
    const opened = new VideoDecoder({ output: callbacks.onOutput, error: callbacks.onError });
    opened.ondequeue = callbacks.onDequeue;
    return opened;
  }
  let decoder = open();
  return {
    get decodeQueueSize() {
      return decoder.decodeQueueSize;
    },
    restart() {
      // The platform closes a decoder that has reported an error.
      if (decoder.state === "closed") decoder = open();
      else decoder.reset();
      // Needed on both paths, since a reset decoder has lost its configuration just as a new one
      // has none yet.
      decoder.configure(config);
    },
    decode: ({ key, timestampUs: timestamp, durationUs: duration, data }) =>
      decoder.decode(new EncodedVideoChunk({ type: key ? "key" : "delta", timestamp, duration, data })),
    flush: () => decoder.flush(),
    close() {
      // Closing a decoder that is already closed throws.
      if (decoder.state !== "closed") decoder.close();
    },
  };
}

/** A slow consumer of the track makes writes drop out instead of queuing frames. */
function write(frame: VideoFrame, wallMs: number, pts: number): boolean {
  // Refused before anything is cloned or announced, so a dropped frame takes no time from `clock`
  // and sends no draw note.
  if (!writer || writesInFlight >= MAX_WRITES_IN_FLIGHT) return false;
  const writtenMs = clock.next(wallMs, pts);
  // Before the frame: the sender's worker must know of it when the encoder is done.
  drawPort?.postMessage({ type: "draw", wallMs: writtenMs, pts } satisfies DrawNote);
  writesInFlight += 1;
  // Copies may overlap, but each write waits for the one before it, which keeps the frames in
  // order. The stored promise swallows its error, so a failed write doesn't hold up those that
  // follow.
  const former = lastWrite;
  lastWrite = writeCopy(frame.clone(), writtenMs * 1000, former)
    .catch(() => {})
    .finally(() => {
      writesInFlight -= 1;
    });
  // Reports the time the engine asked for, not `writtenMs`, and goes out when the write is queued
  // rather than done.
  post({ type: "drawn", wallMs, pts });
  return true;
}

/**
 * Gives the picture another time. A `VideoFrame` made from another one would do, but Chromium's encoder goes by
 * the time at which the underlying buffer was made: for a still that is always the same, and the video would drift
 * away from its sound.
 */
async function writeCopy(frame: VideoFrame, timestamp: number, former: Promise<unknown>): Promise<void> {
  // The clone made in `write` is released as soon as its copy exists or has failed, without
  // waiting for the stream.
  const copy = await copyFrame(frame, timestamp).finally(() => frame.close());
  try {
    await former;
    await writer?.write(copy);
  } finally {
    // A transferred stream takes a clone, so this one would hold its buffer until it is collected.
    copy.close();
  }
}

async function copyFrame(frame: VideoFrame, timestamp: number): Promise<VideoFrame> {
  const { format, visibleRect, displayWidth, displayHeight, colorSpace } = frame;
  // A frame that only the graphics card can read.
  if (!format || !visibleRect) return new VideoFrame(frame, { timestamp });
  // Just the visible part is copied, which is why the new frame's coded size is `visibleRect`:
  // 1920×1088 coded with 1080 visible rows becomes 1920×1080.
  const data = new Uint8Array(frame.allocationSize());
  const layout = await frame.copyTo(data);
  const init: VideoFrameBufferInit & { transfer: ArrayBuffer[] } = {
    format,
    codedWidth: visibleRect.width,
    codedHeight: visibleRect.height,
    displayWidth,
    displayHeight,
    colorSpace,
    layout,
    timestamp,
    transfer: [data.buffer],
  };
  return new VideoFrame(data, init);
}

function dispose(): void {
  engine?.dispose();
  writer?.close().catch(() => {});
  drawPort?.close();
  self.close();
}
