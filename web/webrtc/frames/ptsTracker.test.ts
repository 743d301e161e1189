import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PtsExtractNotice } from "./ptsExtractMessages";
import type { PtsTracker } from "./ptsTracker";

class ScriptedWorker extends EventTarget {
  static last: ScriptedWorker;
  readonly terminate = vi.fn();
  readonly postMessage = vi.fn();

  constructor() {
    super();
    ScriptedWorker.last = this;
  }
  say(data: PtsExtractNotice) {
    this.dispatchEvent(Object.assign(new Event("message"), { data }));
  }
  failToLoad() {
    this.dispatchEvent(new Event("error"));
  }
}

class ScriptedTransform {
  constructor(readonly worker: ScriptedWorker) {}
}

type Receiver = RTCRtpReceiver & { transform: ScriptedTransform | null };
const receiver = () => ({ track: { muted: true }, transform: null }) as unknown as Receiver;

let tracker: PtsTracker;
beforeEach(async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.stubGlobal("Worker", ScriptedWorker);
  vi.stubGlobal("RTCRtpScriptTransform", ScriptedTransform);
  vi.stubGlobal("SharedArrayBuffer", undefined);
  const { PtsTracker } = await import("./ptsTracker");
  tracker = new PtsTracker();
});
afterEach(() => {
  tracker.dispose();
  vi.unstubAllGlobals();
});

test("tries three more times to load the worker, and the video plays without it", () => {
  const video = receiver();
  tracker.attach(video);
  for (const waitMs of [1_000, 2_000, 3_000]) {
    ScriptedWorker.last.failToLoad();
    expect(video.transform).toBeNull();
    vi.advanceTimersByTime(waitMs);
    expect(video.transform?.worker).toBe(ScriptedWorker.last);
  }
  ScriptedWorker.last.failToLoad();
  vi.advanceTimersByTime(60_000);
  expect(video.transform).toBeNull();
});

test("forgets the times and retries of the previous stream when another one takes its place", () => {
  tracker.attach(receiver());
  ScriptedWorker.last.say({ type: "pts", pts: 12, rtpTimestamp: 90_000 });
  expect([tracker.getLastSourcePTS(), tracker.lookupPtsForRtp(90_000)]).toEqual([12, 12]);
  ScriptedWorker.last.failToLoad();

  const next = receiver();
  tracker.attach(next);
  expect([tracker.getLastSourcePTS(), tracker.lookupPtsForRtp(90_000)]).toEqual([null, null]);
  const worker = ScriptedWorker.last;
  vi.advanceTimersByTime(60_000);
  expect(next.transform?.worker).toBe(worker);
  expect(worker.terminate).not.toHaveBeenCalled();
});

test("gives a worker that was started ahead to the next stream, unless it failed to load", async () => {
  const { PtsTracker, startWorkerAhead } = await import("./ptsTracker");
  const attachNext = () => {
    const video = receiver();
    new PtsTracker().attach(video);
    return video.transform?.worker;
  };
  startWorkerAhead();
  const ready = ScriptedWorker.last;
  expect(attachNext()).toBe(ready);
  expect(attachNext()).not.toBe(ready);

  const end = startWorkerAhead();
  const broken = ScriptedWorker.last;
  broken.failToLoad();
  expect(attachNext()).not.toBe(broken);
  end();

  startWorkerAhead()();
  expect(ScriptedWorker.last.terminate).toHaveBeenCalledOnce();
});
