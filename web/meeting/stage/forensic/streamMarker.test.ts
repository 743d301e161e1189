import { beforeEach, expect, test, vi } from "vitest";
import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import { NoFrameAccessError, type WatermarkedStream } from "./createWatermarkedStream";
import { type MarkedPicture, StreamMarker } from "./streamMarker";

class Track extends EventTarget {
  readyState = "live";
  constructor(readonly kind = "video") {
    super();
  }
}

class Stream extends EventTarget {
  constructor(readonly tracks: Track[]) {
    super();
  }
  getVideoTracks = () => this.tracks.filter(({ kind }) => kind === "video");
  getAudioTracks = () => this.tracks.filter(({ kind }) => kind === "audio");
  addTrack = (track: Track) => this.tracks.push(track);
  gain(track: Track): void {
    this.tracks.push(track);
    this.dispatchEvent(Object.assign(new Event("addtrack"), { track }));
  }
}

const marks = (name: string): WatermarkMarks => ({ textLines: [name] });

interface Attempt {
  of: Track;
  /** The marks that the copy has now. */
  marks: WatermarkMarks;
  isStopped: boolean;
  stream: Stream;
  succeed(): Promise<void>;
  fail(error?: Error): Promise<void>;
}

let attempts: Attempt[];
let shown: MarkedPicture;
let marker: StreamMarker;
const show = (source: Stream | null, wanted: WatermarkMarks | null = marks("Noel")) =>
  marker.show(source as unknown as MediaStream | null, wanted);
const settled = () => new Promise<void>((resolve) => setImmediate(resolve));

beforeEach(() => {
  attempts = [];
  shown = { stream: null, failure: null };
  marker = new StreamMarker({
    onChange: (picture) => {
      shown = picture;
    },
    create: (track, first) =>
      new Promise((resolve, reject) => {
        const stream = new Stream([new Track()]);
        const attempt: Attempt = {
          of: track as unknown as Track,
          marks: first,
          isStopped: false,
          stream,
          succeed() {
            const copy = {
              stream,
              setMarks: (next: WatermarkMarks) => Object.assign(attempt, { marks: next }),
              stop: () => Object.assign(attempt, { isStopped: true }),
            };
            resolve(copy as unknown as WatermarkedStream);
            return settled();
          },
          fail(error = new Error("the worker ended")) {
            reject(error);
            return settled();
          },
        };
        attempts.push(attempt);
      }),
  });
});

const attempt = (index: number) => attempts[index] as Attempt;

test("the former copy plays until its successor is ready; a late one is dropped", async () => {
  show(new Stream([new Track(), new Track("audio")]));
  expect(shown.stream).toBeNull();
  await attempt(0).succeed();
  expect(shown.stream).toBe(attempt(0).stream);
  expect(attempt(0).stream.getAudioTracks()).toHaveLength(1);

  show(new Stream([new Track()]));
  show(new Stream([new Track()]));
  expect([shown.stream, attempt(0).isStopped]).toEqual([attempt(0).stream, false]);
  await attempt(2).succeed();
  await attempt(1).succeed();
  expect(shown.stream).toBe(attempt(2).stream);
  expect(attempts.map(({ isStopped }) => isStopped)).toEqual([true, true, false]);
});

test("a copy that gets ready after the end is stopped and never shown", async () => {
  const source = new Stream([new Track()]);
  show(source);
  show(source, null);
  await attempt(0).succeed();
  expect(shown.stream).toBeNull();
  expect(attempt(0).isStopped).toBe(true);
});

test("new marks reach the running copy, and one in the making", async () => {
  const source = new Stream([new Track()]);
  show(source);
  show(source, marks("Mara"));
  await attempt(0).succeed();
  expect(attempt(0).marks).toEqual(marks("Mara"));
  show(source, marks("Iris"));
  expect(attempt(0).marks).toEqual(marks("Iris"));
  expect(attempts).toHaveLength(1);
});

test("a failure hides the former copy, but a video that has ended is no failure", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const source = new Stream([]);
  show(source);
  expect(attempts).toHaveLength(0);
  source.gain(new Track());
  await attempt(0).succeed();
  source.tracks.length = 0;
  source.gain(new Track());
  attempt(1).of.readyState = "ended";
  await attempt(1).fail();
  expect(shown.stream).toBe(attempt(0).stream);
  source.gain(new Track());
  await attempt(2).fail();
  expect(shown).toEqual({ stream: null, failure: "error" });
  expect(attempt(0).isStopped).toBe(true);
});

test("a browser that can't mark frames is not asked again", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  show(new Stream([new Track()]));
  await attempt(0).fail(new NoFrameAccessError());
  vi.advanceTimersByTime(60_000);
  expect([shown.failure, attempts.length]).toEqual(["not-supported", 1]);
  vi.useRealTimers();
});

test("makes a new copy after a failure, or after the end of a copy, while the video goes on", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  vi.spyOn(console, "error").mockImplementation(() => {});
  show(new Stream([new Track()]));
  await attempt(0).fail();
  vi.advanceTimersByTime(5000);
  await attempt(1).succeed();
  expect(shown).toEqual({ stream: attempt(1).stream, failure: null });
  attempt(1).stream.tracks[0]?.dispatchEvent(new Event("ended"));
  vi.advanceTimersByTime(1000);
  await attempt(2).succeed();
  expect(shown.stream).toBe(attempt(2).stream);
  vi.useRealTimers();
});
