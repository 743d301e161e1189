import { EventEmitter } from "node:events";
import type Hls from "hls.js";
import { Events } from "hls.js";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHlsLibraryAdapter, createNativeHlsAdapter, createWebRtcPlayerAdapter } from "./playerAdapter";
import { SimulatedVideo } from "./testing/simulatedVideo";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("the hls.js adapter translates the events of its current instance, for those who asked", () => {
  const adapter = createHlsLibraryAdapter(new SimulatedVideo().element);
  const [old, hls] = [new EventEmitter(), new EventEmitter()];
  const heard = vi.fn();
  adapter.subscribe(heard, ["vod", "fragment"]);
  for (const instance of [old, hls]) adapter.attachHls(instance as unknown as Hls);
  old.emit(Events.FRAG_BUFFERED, "", { frag: { start: 0, duration: 2 } });
  hls.emit(Events.FRAG_BUFFERED, "", { frag: { start: 4, duration: 2 } });
  for (const live of [true, false])
    hls.emit(Events.LEVEL_LOADED, "", { details: { live, totalduration: 30 } });
  expect(heard.mock.calls).toMatchObject([[{ fragmentEnd: 6 }], [{ type: "vod", servedDuration: 30 }]]);
});

test("native HLS is complete when its duration turns finite", () => {
  const video = Object.assign(new SimulatedVideo(), { duration: Number.POSITIVE_INFINITY });
  const heard = vi.fn();
  createNativeHlsAdapter(video.element).subscribe(heard, ["vod"]);
  for (const duration of [30, 31])
    Object.assign(video, { duration }).dispatchEvent(new Event("durationchange"));
  expect(heard.mock.calls).toMatchObject([[{ servedDuration: 30 }]]);
});

test("a real-time stream never uses or moves its element's time, and reports blocked autoplay", async () => {
  const video = new SimulatedVideo();
  video.play = () => Promise.reject(new DOMException("", "NotAllowedError"));
  const adapter = createWebRtcPlayerAdapter(
    video.element,
    () => null,
    () => ({ pts: 2, fps: 25 }),
  );
  await adapter.seek(5);
  expect(video.seeks).toEqual([]);
  expect(adapter.snapshot().currentTime).toBeNaN();
  expect(adapter.currentFrame()).toEqual({ pts: 2, fps: 25, frame: 50 });
  expect(await adapter.play()).toEqual({ ok: false, blocked: true });
});
