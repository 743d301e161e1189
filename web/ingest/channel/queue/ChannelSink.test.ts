import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type ChannelProbe,
  MediaPackageError,
  mediaPackageApi,
  SegmentRefusedError,
} from "../../../api/mediaPackageApi";
import type { MediaPackageItem } from "../../../stores/uploadQueueState";
import { buildVariantPlaylist, ENDLIST } from "../pipeline/channelPlaylists";
import { ChannelSink } from "./ChannelSink";

const SEGMENTS = Array.from({ length: 10 }, (_, index) => ({ filename: `seg${index}.ts`, seconds: 2 }));
const FINAL = buildVariantPlaylist(SEGMENTS, 0, { isFinal: true });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** `probe` gets what has been sent so far: segment names, "open" and "closed". */
function open(channelId: string, probe: (sent: string[]) => Partial<ChannelProbe>) {
  const sent: string[] = [];
  const degraded: string[] = [];
  const abort = new AbortController();
  vi.spyOn(mediaPackageApi, "probePlayback").mockImplementation(async () => ({
    ready: true,
    segmentCount: 1,
    hasEndList: sent.at(-1) === "closed",
    ...probe(sent),
  }));
  vi.spyOn(mediaPackageApi, "ingestPlaylist").mockImplementation(async (_id, _variant, text) =>
    sent.push(text.includes(ENDLIST) ? "closed" : "open"),
  );
  vi.spyOn(mediaPackageApi, "ingestSegmentDirect").mockImplementation(async (_id, name) => {
    sent.push(name);
    return { status: 200, durationMs: 0 };
  });
  const onActivity = vi.fn();
  const item: Partial<MediaPackageItem> = {};
  const sink = new ChannelSink({
    channelId,
    signal: abort.signal,
    updateItem: (patch) => Object.assign(item, patch),
    onActivity,
    onDegraded: ({ reason }) => degraded.push(reason),
  });
  return { sink, sent, degraded, abort, onActivity, item };
}

test("pushes to a protected channel wait until it is armed", async () => {
  let ready = false;
  const { sink, sent } = open("mp-drm-1", () => ({ ready }));
  void sink.pushSegment("seg0.ts", new Blob());
  await vi.advanceTimersByTimeAsync(10_000);
  expect(sent).toEqual([]);
  ready = true;
  await vi.advanceTimersByTimeAsync(3000);
  expect(sent).toEqual(["seg0.ts"]);
});

test("a push outlasts an outage, but not a refusal", async () => {
  const { sink, sent } = open("mp-1", () => ({}));
  const push = vi.mocked(mediaPackageApi.ingestSegmentDirect);
  for (let failure = 0; failure < 5; failure++) push.mockRejectedValueOnce(new TypeError("Failed to fetch"));
  const pushed = sink.pushSegment("seg0.ts", new Blob());
  await vi.advanceTimersByTimeAsync(30_000);
  expect([await pushed, sent]).toEqual([{ ok: true }, ["seg0.ts"]]);
  push.mockRejectedValueOnce(new SegmentRefusedError({ status: 413, statusText: "Payload Too Large" }));
  await expect(sink.pushSegment("seg1.ts", new Blob())).rejects.toThrow("20 MB");
  push.mockRejectedValueOnce(
    new SegmentRefusedError({ status: 400, statusText: "Bad Request" }, '<Error id="7">'),
  );
  await expect(sink.pushSegment("seg2.ts", new Blob())).rejects.toThrow(
    new Error('MediaPackage rejected segment "seg2.ts": 400 Bad Request — <Error id='),
  );
});

test("a push outlasts an outage, and the new node after it that doesn't know the session yet", async () => {
  const { sink } = open("mp-1", () => ({}));
  const push = vi.mocked(mediaPackageApi.ingestSegmentDirect);
  push.mockRejectedValue(new TypeError("Failed to fetch"));
  const pushed = sink.pushSegment("seg0.ts", new Blob());
  await vi.advanceTimersByTimeAsync(60_000);
  push.mockRejectedValue(new MediaPackageError({ status: 401, statusText: "Unauthorized" }));
  await vi.advanceTimersByTimeAsync(11_000);
  push.mockResolvedValue({ status: 200, durationMs: 0 });
  await vi.advanceTimersByTimeAsync(11_000);
  expect(await pushed).toEqual({ ok: true });
});

test("a push outlasts an outage of hours, and counts as activity meanwhile", async () => {
  const { sink, onActivity } = open("mp-1", () => ({}));
  const push = vi.mocked(mediaPackageApi.ingestSegmentDirect);
  push.mockRejectedValue(new TypeError("Failed to fetch"));
  const pushed = sink.pushSegment("seg0.ts", new Blob());
  await vi.advanceTimersByTimeAsync(2 * 3_600_000);
  push.mockReturnValueOnce(new Promise((resolve) => setTimeout(resolve, 600_000)));
  await vi.advanceTimersByTimeAsync(30_000);
  onActivity.mockClear();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(onActivity).toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await pushed).toEqual({ ok: true });
});

const REPAIR = " open seg9.ts closed";
test.each<[string, string, (sent: string[]) => number, string, string[], number?]>([
  ["a full end is closed once", "mp-1", () => 20, "closed", []],
  ["a short end is repaired", "mp-1", (sent) => (sent.includes("open") ? 20 : 18), `closed${REPAIR}`, []],
  [
    "an end that stays short is reported",
    "mp-1",
    () => 17,
    `closed${REPAIR}${REPAIR}`,
    ["drm-egress-tail-dropped"],
    3,
  ],
  [
    "a protected plateau is closed",
    "mp-drm-1",
    (sent) => (sent.includes("closed") ? 20 : 14.5),
    "closed",
    [],
  ],
  ["a protected egress far behind is never closed", "mp-drm-1", () => 13, "", ["drm-egress-never-served"], 7],
])("%s", async (_name, channelId, served, expected, reasons, missingEndSec) => {
  const { sink, sent, degraded, item } = open(channelId, (sent) => ({ duration: served(sent) }));
  await sink.pushSegment("seg9.ts", new Blob());
  await sink.pushSegment("thumb0.jpg", new Blob());
  await Promise.all([sink.pushPlaylist("stream", FINAL), vi.runAllTimersAsync()]);
  expect([sent.slice(2).join(" "), degraded]).toEqual([expected, reasons]);
  expect(item.missingEndSec).toBe(missingEndSec);
});

test("an abort ends the hold without closing the playlist", async () => {
  const { sink, sent, abort } = open("mp-drm-1", () => ({ duration: 2 }));
  const held = sink.pushPlaylist("stream", FINAL);
  await vi.advanceTimersByTimeAsync(5000);
  abort.abort();
  await expect(held).rejects.toThrow();
  expect(sent).toEqual([]);
});

test("a protected file has failed when nothing of it is ever served, but not when the service can't tell", async () => {
  const { sink, sent, degraded } = open("mp-drm-1", () => ({ segmentCount: 0, duration: 0 }));
  const empty = expect(sink.pushPlaylist("stream", FINAL)).rejects.toThrow("never became available");
  await vi.runAllTimersAsync();
  await empty;
  vi.mocked(mediaPackageApi.probePlayback).mockRejectedValue(new TypeError("Failed to fetch"));
  await Promise.all([sink.pushPlaylist("stream", FINAL), vi.runAllTimersAsync()]);
  expect([sent, degraded]).toEqual([[], ["drm-egress-never-served", "drm-egress-never-served"]]);
});
