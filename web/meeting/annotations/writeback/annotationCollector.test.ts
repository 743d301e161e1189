// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { AnnotationCommit } from "../../../realtime/events/annotations";
import { StrokeRecord } from "../../../realtime/events/drawing";
import { connectWebSocket, disconnectWebSocket } from "../../../realtime/socket";
import { testSocket } from "../../../realtime/testSocket";
import { sharedStore } from "../../../stores/sharedStore";
import { toast } from "../../../ui/toast";
import { shownDrawingToolsAtom } from "../useDrawingControls";
import { AnnotationCollector } from "./annotationCollector";

vi.mock("socket.io-client", () => import("../../../realtime/testSocket"));
vi.mock("../../../overlays/drawing/annotationImages", () => ({
  captureVideoFrameCanvas: ({ frame = null }: { frame?: unknown }) => frame,
  encodeCanvasJpegUnderLimit: (frame: unknown) => frame,
}));

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }));
afterEach(() => void vi.useRealTimers());

const line = (timestamp = 0) =>
  StrokeRecord.parse({
    ...{ id: "1", ttl: 0, createdAt: 0 },
    points: [
      { x: 0, y: 0, timestamp },
      { x: 1, y: 1, timestamp },
    ],
  });

/** What the service does with a query, until a test silences it. */
let service = { enabled: true, replies: true };
let committed: AnnotationCommit[] = [];
let isDrawing = true;
beforeEach(() => {
  isDrawing = true;
  service = { enabled: true, replies: true };
  committed = [];
  connectWebSocket("iris");
  testSocket().open("a");
  testSocket().on("annotation-writeback-query", (_body, reply) => {
    if (service.replies) reply({ enabled: service.enabled, provider: "iconik" });
  });
  testSocket().on("annotation-commit", (body, reply) => {
    committed.push(body);
    reply({ forwarded: true });
  });
});
afterEach(disconnectWebSocket);

function collecting(video: Partial<HTMLVideoElement> = { paused: true }, isSaved = true, streamId = "7") {
  const element = video as HTMLVideoElement;
  const getMediaTimeSec = () => video.currentTime ?? 20;
  const place = { streamId, element: () => element, getMediaTimeSec };
  return new AnnotationCollector({
    ...place,
    isCaptureBlocked: false,
    isSaved,
    get isDrawing() {
      return isDrawing;
    },
  });
}

it("sends what was drawn in one go as one note, once the viewer has paused", async () => {
  const collector = collecting();
  collector.add(line());
  await vi.advanceTimersByTimeAsync(2900);
  collector.add(line());
  await vi.advanceTimersByTimeAsync(2900);
  expect(committed).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(committed).toMatchObject([{ streamId: "7", mediaTimeSec: 20, strokeCount: 2 }]);
});

interface Given {
  /** The viewer leaves the room at once. */
  leaves?: boolean;
  enabled?: boolean;
  connected?: boolean;
}

it.each<[rule: string, given: Given, saved: number, warnings: string[]]>([
  ["is saved while the room goes on for others", { leaves: true }, 1, []],
  [
    "is reported as unsaved once the presentation has ended",
    { leaves: true, enabled: false },
    0,
    ["The presenter is no longer saving annotations."],
  ],
  [
    "is reported as unsaved without a connection",
    { leaves: true, connected: false },
    0,
    ["The presenter could not be reached."],
  ],
  [
    "is reported as unsaved when the presenter's connection was lost meanwhile",
    { enabled: false },
    0,
    ["The presenter is no longer saving annotations."],
  ],
])("a drawing that the viewer has just made %s", async (_rule, given, saved, warnings) => {
  const { leaves, enabled = true, connected = true } = given;
  const warn = vi.spyOn(toast, "warning").mockReset();
  const collector = collecting();
  service.enabled = enabled;
  if (!connected) testSocket().lose();
  collector.add(line());
  if (leaves) collector.finishFile();
  await vi.advanceTimersByTimeAsync(5000);
  expect([committed.length, warn.mock.calls.map(([, body]) => body)]).toEqual([saved, warnings]);
});

it.each([
  ["spreads a long sketch without a picture over several notes", null, [50, 10]],
  ["keeps a long sketch in one note, whose picture shows all of it", { getContext: () => null }, [50]],
])("%s", async (_rule, frame, strokeCounts) => {
  const video = { paused: true, currentTime: 8, frame };
  const collector = collecting(video);
  for (let count = 0; count < 60; count++) collector.add(line());
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed.map(({ strokeCount }) => strokeCount)).toEqual(strokeCounts);
});

it("waits while a text is typed", async () => {
  const collector = collecting();
  collector.add(line());
  collector.hold(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(committed).toEqual([]);
  collector.hold(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toHaveLength(1);
});

it("waits while another tool is chosen", async () => {
  const collector = collecting();
  sharedStore.set(shownDrawingToolsAtom, "tools");
  collector.add(line());
  await vi.advanceTimersByTimeAsync(10_000);
  expect(committed).toEqual([]);
  sharedStore.set(shownDrawingToolsAtom, "nothing");
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toHaveLength(1);
});

it.each([
  ["has stopped drawing, and leaves the mouse on that button", false, 6000],
  ["draws with a finger, which leaves the focus on that button", true, 12_000],
])("sends a note whose author %s", async (_rule, goesOn, withinMs) => {
  const collector = collecting();
  sharedStore.set(shownDrawingToolsAtom, "tools");
  collector.add(line());
  isDrawing = goesOn;
  await vi.advanceTimersByTimeAsync(withinMs);
  sharedStore.set(shownDrawingToolsAtom, "nothing");
  expect(committed).toHaveLength(1);
});

it.each([true, false])("waits while the next line is drawn (on a paused video: %s)", async (paused) => {
  const collector = collecting({ paused });
  collector.add(line());
  await vi.advanceTimersByTimeAsync(2900);
  collector.holdForLine(true);
  await vi.advanceTimersByTimeAsync(10_000);
  collector.add(line());
  collector.holdForLine(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([{ strokeCount: 2 }]);
});

it.each([
  ["keeps a line with the paused frame that it was begun on", true, 8],
  ["gives a line the frame at which the video was paused for it", false, 9],
])("%s", async (_rule, paused, mediaTimeSec) => {
  const video = { paused, currentTime: 8 };
  const collector = collecting(video);
  collector.holdForLine(true);
  Object.assign(video, { paused: !paused, currentTime: 9 });
  collector.add(line());
  collector.holdForLine(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([{ mediaTimeSec }]);
});

it("doesn't date a line to the click before it", async () => {
  const video = { paused: true, currentTime: 8 };
  const collector = collecting(video);
  collector.holdForLine(true);
  collector.holdForLine(false);
  Object.assign(video, { paused: false, currentTime: 9 });
  collector.add(line());
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([{ mediaTimeSec: 9 }]);
});

it("makes a note of its own of what is drawn on another paused frame", async () => {
  const video = { paused: true, currentTime: 8 };
  const collector = collecting(video);
  collector.add(line());
  video.currentTime = 8.01;
  collector.add(line());
  video.currentTime = 8.04;
  collector.add(line());
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([
    { mediaTimeSec: 8, strokeCount: 2 },
    { mediaTimeSec: 8.04, strokeCount: 1 },
  ]);
});

it("takes the frame of a seek that was still under way when the drawing began", async () => {
  const frame = { getContext: () => null };
  for (const seekedTo of [8, 9]) {
    const seek = { paused: true, seeking: true, currentTime: 8 };
    const video = Object.assign(new EventTarget(), seek);
    const collector = collecting(video);
    collector.add(line());
    Object.assign(video, { frame, currentTime: seekedTo });
    video.dispatchEvent(new Event("seeked"));
    video.currentTime = 10;
  }
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed.map(({ imageDataUrl }) => imageDataUrl)).toEqual([frame, undefined]);
});

it("keeps a text with the frame that it was begun on", async () => {
  const video = { paused: true, currentTime: 8 };
  const collector = collecting(video);
  collector.hold(true);
  video.currentTime = 9;
  collector.add(line());
  collector.hold(false);
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([{ mediaTimeSec: 8, strokeCount: 1 }]);
});

it("sends nothing so soon after a switch that it would pass for a drawing on the former file", async () => {
  const video = { paused: true, currentTime: 8 };
  const collector = collecting(video);
  collector.finishFile();
  collector.add(line());
  video.currentTime = 9;
  collector.add(line());
  await vi.advanceTimersByTimeAsync(2900);
  expect(committed).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect(committed).toMatchObject([{ mediaTimeSec: 8 }, { mediaTimeSec: 9 }]);
});

it("dates a line on a moving video to where it began", async () => {
  const collector = collecting({ paused: false, playbackRate: 2 });
  collector.add(line(Date.now() - 1500));
  await vi.advanceTimersByTimeAsync(3000);
  expect(committed).toMatchObject([{ mediaTimeSec: 17 }]);
});

it.each([
  ["the connection is back", "connected"],
  ["a dead connection that wasn't noticed is back", "replies"],
] as const)(
  "sends a drawing once %s, unless it was cleared or the file has changed by then",
  async (_rule, lost) => {
    const [stayed, cleared, switched] = ["1", "2", "3"].map((room) => collecting(undefined, true, room));
    if (lost === "connected") testSocket().lose();
    else service.replies = false;
    for (const collector of [stayed, cleared, switched]) collector?.add(line());
    await vi.advanceTimersByTimeAsync(20_000);
    if (lost === "connected") testSocket().open("b");
    service.replies = true;
    await vi.advanceTimersByTimeAsync(2000);
    cleared?.cancel();
    switched?.finishFile();
    await vi.advanceTimersByTimeAsync(15_000);
    expect(committed.map(({ streamId }) => streamId)).toEqual(["1"]);
  },
);

it.each([
  ["reports a drawing that came too late", true, 1],
  ["reports nothing where drawings aren't saved", false, 0],
])("%s", async (_rule, enabled, warnings) => {
  const warn = vi.spyOn(toast, "warning").mockImplementation(() => {});
  service.enabled = enabled;
  const collector = collecting(undefined, enabled);
  testSocket().lose();
  collector.add(line());
  await vi.advanceTimersByTimeAsync(20_000);
  testSocket().open("b");
  collector.finishFile();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(warn).toHaveBeenCalledTimes(warnings);
  warn.mockRestore();
});

it("forgets a drawing that is cleared", async () => {
  const collector = collecting();
  collector.add(line());
  collector.cancel();
  await vi.advanceTimersByTimeAsync(5000);
  expect(committed).toEqual([]);
});
