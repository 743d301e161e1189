// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { opusInitSegment, PartCutter } from "../../../local/mediaServer/fragments";
import { OpusAudioBridge, type OpusBridgeOptions } from "./opusAudioBridge";

const PACKET_SECONDS = 0.02;

class FakeNode {
  playbackRate = { value: 1 };
  startsAt: number | undefined;
  isStopped = false;
  connect() {}
  disconnect() {}
  start(at: number) {
    this.startsAt = at;
  }
  stop() {
    this.isStopped = true;
  }
}

/** Its clock is the test's. */
class FakeContext extends EventTarget {
  static latest: FakeContext;
  state = "running";
  currentTime = 100;
  outputLatency = 0;
  destination = {};
  gain = { gain: { value: 1 }, connect() {}, disconnect() {} };
  nodes: FakeNode[] = [];
  constructor() {
    super();
    FakeContext.latest = this;
  }
  createGain = () => this.gain;
  createBuffer = (_channels: number, length: number, rate: number) => ({
    duration: length / rate,
    copyToChannel() {},
  });
  createBufferSource() {
    const node = new FakeNode();
    this.nodes.push(node);
    return node;
  }
  resume = async () => {};
  close = async () => {};
}

/** "Decodes" each packet into 20 ms at once. */
class FakeDecoder {
  state = "configured";
  constructor(private readonly callbacks: { output(data: unknown): void }) {}
  configure() {}
  close() {}
  decode({ timestamp }: { timestamp: number }) {
    const frames = PACKET_SECONDS * 48_000;
    const data = { numberOfChannels: 1, numberOfFrames: frames, sampleRate: 48_000, timestamp };
    this.callbacks.output({ ...data, copyTo() {}, close() {} });
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("AudioContext", FakeContext);
  vi.stubGlobal("AudioDecoder", FakeDecoder);
  vi.stubGlobal("EncodedAudioChunk", Object);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function open(options: OpusBridgeOptions = {}, { paused = false, currentTime = 10 } = {}) {
  const video = Object.assign(document.createElement("video"), {});
  const state = { paused, currentTime, readyState: 4, seeking: false };
  for (const key of Object.keys(state) as (keyof typeof state)[]) {
    Object.defineProperty(video, key, {
      get: () => state[key],
      set: (value) => Object.assign(state, { [key]: value }),
    });
  }
  const bridge = OpusAudioBridge.open(video, options) ?? expect.fail("no bridge");
  const context = FakeContext.latest;
  const feed = (from: number, seconds: number) => {
    const cutter = new PartCutter(48_000, ({ bytes }) =>
      bridge.feedSegment(Uint8Array.from(bytes).buffer, ""),
    );
    for (let time = from; time < from + seconds + 0.3; time += PACKET_SECONDS)
      cutter.add({ time: Math.round(time * 48_000), isKey: true, data: Buffer.from([1]) });
  };
  bridge.feedSegment(Uint8Array.from(opusInitSegment()).buffer, "");
  /** Both clocks go on, the element's by another rate if told. */
  const run = (seconds: number, rate = 1) => {
    context.currentTime += seconds;
    state.currentTime += seconds * rate;
    vi.advanceTimersByTime(1000 * seconds);
  };
  const starts = () =>
    context.nodes.flatMap(({ isStopped, startsAt }) => (isStopped ? [] : (startsAt ?? [])));
  return { video, state, bridge, context, feed, run, starts };
}

test.each([
  ["that is loaded ahead waits for its moment", 12, 102],
  ["whose moment is now starts in step with the video", 10, 100.12],
])("audio %s", (_rule, from, startsAt) => {
  const { feed, run, starts } = open();
  feed(from, 1);
  run(0.25);
  expect(starts()[0]).toBeCloseTo(startsAt, 2);
  // The last packet, too, plays when the video shows its time.
  expect((starts().at(-1) ?? 0) - 100).toBeCloseTo(from - 10 + 1.24, 2);
});

test("starts over for another stream's init segment, but not when the same one is loaded again", () => {
  const { bridge, feed, starts } = open();
  feed(10, 1);
  const scheduled = starts();
  bridge.feedSegment(Uint8Array.from(opusInitSegment()).buffer, "");
  expect(scheduled.length).toBeGreaterThan(0);
  expect(starts()).toEqual(scheduled);
  bridge.feedSegment(Uint8Array.from(opusInitSegment()).buffer, "/next/init.mp4");
  expect(starts()).toEqual([]);
});

test.each([
  ["jitter is left alone", 0.04, 0.25, false],
  ["a drift that people notice is corrected once it lasts", 0.04, 1.5, true],
  ["a large drift is corrected at once", 0.4, 0.25, true],
])("%s", (_rule, driftSeconds, seconds, isCorrected) => {
  const { context, state, feed, run } = open();
  feed(10, 5);
  run(0.25);
  const scheduled = context.nodes.length;
  state.currentTime += driftSeconds;
  run(seconds);
  state.currentTime -= driftSeconds;
  expect(context.nodes.length > scheduled).toBe(isCorrected);
});

test.each([1, 1.25])("at a rate of %s, audio is heard with its frame", (rate) => {
  const { video, context, feed, starts } = open();
  feed(12, 1);
  context.outputLatency = 0.05;
  Object.defineProperty(video, "playbackRate", { value: rate });
  video.dispatchEvent(new Event("ratechange"));
  const lastPacket = 13.24;
  expect((starts().at(-1) ?? 0) + 0.05 - 100).toBeCloseTo((lastPacket - 10) / rate, 2);
});

test("with a clock of its own, late audio is dropped instead of played late", () => {
  const { feed, starts } = open({ clock: () => 20 });
  feed(19, 2);
  expect(starts()[0]).toBeCloseTo(100.12, 2);
  expect(starts().length * PACKET_SECONDS).toBeLessThan(1.5);
});

test("a pause silences at once and keeps the newest 30 s, a mute only sets the gain", () => {
  const { video, state, bridge, context, feed, starts } = open();
  feed(10, 2);
  state.paused = true;
  video.dispatchEvent(new Event("pause"));
  expect(starts()).toEqual([]);
  feed(12, 40);
  Object.assign(state, { paused: false, currentTime: 12 });
  video.dispatchEvent(new Event("playing"));
  expect(starts().length * PACKET_SECONDS).toBeCloseTo(30, 0);
  expect(starts()[0]).toBeGreaterThan(110);
  bridge.syncGain(0.8, true);
  expect(context.gain.gain.value).toBe(0);
});
