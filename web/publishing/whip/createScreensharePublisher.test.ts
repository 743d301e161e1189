// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import type { FeatureDefaults } from "../../api/workspacesApi";
import { applyFeatureDefaults } from "../../policy/securityState";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom } from "../../stores/workspaceState";
import { createPublisherSeat } from "../../streaming/seat/publisherSeat";
import { createTestSeat, type TestSeatOptions } from "../../streaming/seat/testSeat";
import { createScreensharePublisher, type ScreensharePublisherDeps } from "./createScreensharePublisher";
import {
  isScreensharePublishingAtom,
  isScreenshareStoppingAtom,
  isScreensharingAtom,
  screenshareCaptureAtom,
} from "./screenshareState";
import type { WhipConnection } from "./whipConnection";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  applyFeatureDefaults({});
  sharedStore.set(screenshareCaptureAtom, null);
  vi.useRealTimers();
});

function createCapture() {
  const track = {
    readyState: "live",
    onended: null as (() => void) | null,
    getSettings: () => ({}),
    stop() {
      track.readyState = "ended";
    },
  };
  return { track, getTracks: () => [track], getVideoTracks: () => [track], getAudioTracks: () => [] };
}

type Changes = Partial<ScreensharePublisherDeps & TestSeatOptions>;

/** A service with one seat, and a picker that the test answers. */
function setUp({ lockSeat, releaseSeat, ...changes }: Changes = {}) {
  const log: string[] = [];
  const picks: ((capture: MediaStream) => void)[] = [];
  let rooms = 0;
  const held = createTestSeat({
    lockSeat:
      lockSeat ??
      (async ({ drmEnabled }) => {
        log.push(`lock ${++rooms}`);
        return {
          video_room_id: rooms,
          stream_id: `s${rooms}`,
          server: { wsUrl: "ws://gateway/janus/here/127.0.0.1" },
          drm_effective: drmEnabled,
        } as PublisherSeat;
      }),
    releaseSeat: releaseSeat ?? (async (roomId) => void log.push(`release ${roomId}`)),
  });
  const warn = (title: string) => void log.push(title);
  const seat = createPublisherSeat({ held, sendWatermark() {}, warn, showError: warn, askToSignIn() {} });
  const publisher = createScreensharePublisher({
    captureScreen: () => new Promise((resolve) => picks.push(resolve)),
    seat,
    held,
    fetchIceServers: async () => [],
    authorize: async () => {},
    async connect({ signal }) {
      signal.addEventListener("abort", () => log.push("close"));
      return {} as WhipConnection;
    },
    announceReady: () => void log.push("live"),
    startReporting() {},
    warn,
    tellCaptureEnded: () => void log.push("capture ended"),
    tellConnectionLost: () => void log.push("lost"),
    ...changes,
  });
  return {
    ...publisher,
    log,
    held,
    async pick() {
      const capture = createCapture();
      const prepared = publisher.prepare();
      picks.at(-1)?.(capture as unknown as MediaStream);
      await vi.advanceTimersByTimeAsync(0);
      return { capture: capture.track, prepared };
    },
    /** Runs the task until all that it waits for has passed. */
    async finish<Value>(task: Promise<Value>): Promise<Value | Error> {
      const result = task.catch((error: Error) => error);
      await vi.advanceTimersByTimeAsync(3_000);
      return result;
    },
  };
}

it("replaces a live share, which ends once the next one has its seat", async () => {
  const { pick, publish, finish, log } = setUp();
  const first = await pick();
  await finish(publish());
  expect(sharedStore.get(isScreensharingAtom)).toBe(true);

  const second = await pick();
  await finish(second.prepared);
  expect(first.capture.readyState).toBe("live");
  await finish(publish());
  expect(log).toEqual(["lock 1", "live", "lock 2", "close", "live"]);
  expect(first.capture.readyState).toBe("ended");
  expect(second.capture.readyState).toBe("live");
});

it("leaves a live share on air when the next one gets no seat", async () => {
  let rooms = 0;
  const { pick, publish, finish, log } = setUp({
    async lockSeat() {
      if (++rooms > 1) throw new Error("refused");
      return { video_room_id: 1, stream_id: "s", server: { wsUrl: "ws://g/a/b" } } as PublisherSeat;
    },
  });
  const first = await pick();
  await finish(publish());
  const second = await pick();
  expect(await finish(publish())).toMatchObject({ cause: { message: "refused" } });
  expect([first.capture.readyState, second.capture.readyState]).toEqual(["live", "ended"]);
  expect(sharedStore.get(isScreensharingAtom)).toBe(true);
  expect(sharedStore.get(screenshareCaptureAtom)?.getTracks()).toEqual([first.capture]);
  expect(log).toEqual(["live"]);
});

it("drops what is picked after a newer pick or a stop", async () => {
  const late: ((capture: MediaStream) => void)[] = [];
  const { prepare, stop } = setUp({ captureScreen: () => new Promise((resolve) => late.push(resolve)) });
  const picked = [prepare(), prepare()].map((pick) => pick.catch((error: Error) => error.name));
  await stop();
  const captures = late.map((answer) => {
    const capture = createCapture();
    answer(capture as unknown as MediaStream);
    return capture.track;
  });
  expect(await Promise.all(picked)).toEqual(["AbortError", "AbortError"]);
  expect(captures.map(({ readyState }) => readyState)).toEqual(["ended", "ended"]);
});

it("does not wait for a release that hangs", async () => {
  const { pick, publish, stop, finish } = setUp({
    releaseSeat: () => new Promise(() => {}),
  });
  const { capture } = await pick();
  await finish(publish());
  const stopped = stop();
  await vi.advanceTimersByTimeAsync(1_899);
  expect(sharedStore.get(isScreenshareStoppingAtom)).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  await stopped;
  expect([capture.readyState, sharedStore.get(isScreensharingAtom)]).toEqual(["ended", false]);
});

it("frees a seat that is granted after the stop, and takes no other before", async () => {
  let grant = (_seat: PublisherSeat) => {};
  const lockSeat = vi.fn(() => new Promise<PublisherSeat>((resolve) => (grant = resolve)));
  const { pick, publish, stop, finish, log } = setUp({ lockSeat });
  await pick();
  const published = publish();
  published.catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  await finish(stop());
  await pick();
  const again = publish();
  again.catch(() => {});
  await finish(Promise.resolve());
  expect(lockSeat).toHaveBeenCalledOnce();
  grant({ video_room_id: 5 } as PublisherSeat);
  expect(await finish(published)).toMatchObject({ name: "AbortError" });
  expect(log).toEqual(["release 5"]);
  expect(lockSeat).toHaveBeenCalledTimes(2);
});

it("keeps what is picked while the former share still waits for its seat", async () => {
  let grant = (_seat: PublisherSeat) => {};
  const { pick, publish, stop, finish } = setUp({
    lockSeat: () => new Promise<PublisherSeat>((resolve) => (grant = resolve)),
  });
  const first = await pick();
  publish().catch(() => {});
  await vi.advanceTimersByTimeAsync(0);
  const second = await pick();
  await finish(second.prepared);
  // As a switch of the presentation does.
  await finish(stop("switch"));
  expect([first.capture.readyState, second.capture.readyState]).toEqual(["ended", "live"]);
  grant({ video_room_id: 5 } as PublisherSeat);
});

it("tells once that the seat of a share may still be taken, and ends it all the same", async () => {
  const { pick, publish, stop, finish, log } = setUp({
    releaseSeat: () => Promise.reject(new Error("refused")),
  });
  await pick();
  await finish(publish());
  await finish(Promise.all([stop(), stop()]));
  await finish(stop());
  expect(log).toEqual(["lock 1", "live", "The picture has stopped", "close"]);
});

it("ends a share whose connection is lost, says so, and keeps the capture for the next press", async () => {
  let lose = () => {};
  const { pick, publish, stop, finish, log } = setUp({
    async connect({ onFailed }) {
      lose = onFailed;
      return {} as WhipConnection;
    },
  });
  const { capture } = await pick();
  await finish(publish());
  lose();
  await finish(Promise.resolve());
  expect(log).toEqual(["lock 1", "live", "lost"]);
  expect([capture.readyState, sharedStore.get(isScreensharingAtom)]).toEqual(["live", false]);
  await finish(publish());
  expect([log.at(-1), sharedStore.get(isScreensharingAtom)]).toEqual(["live", true]);
  await finish(stop());
  expect(capture.readyState).toBe("ended");
});

it("starts again after a stop while it was connecting", async () => {
  const connect = vi.fn(async () => ({}) as WhipConnection);
  connect.mockReturnValueOnce(new Promise(() => {}));
  const { pick, publish, stop, finish, log } = setUp({ connect });
  await pick();
  const published = publish().catch((error: Error) => error);
  await vi.advanceTimersByTimeAsync(0);
  await finish(stop());
  expect(await published).toMatchObject({ name: "AbortError" });
  expect(sharedStore.get(isScreensharePublishingAtom)).toBe(false);
  await pick();
  await finish(publish());
  expect(log).toEqual(["lock 1", "release 1", "lock 2", "live"]);
});

it("does not go live when its connection comes up after the stop", async () => {
  let connected = (_connection: WhipConnection) => {};
  const { pick, publish, stop, finish, log } = setUp({
    connect: () => new Promise((resolve) => (connected = resolve)),
  });
  await pick();
  const published = publish().catch((error: Error) => error);
  await vi.advanceTimersByTimeAsync(0);
  const stopped = stop();
  connected({} as WhipConnection);
  await finish(stopped);
  expect(await published).toMatchObject({ name: "AbortError" });
  expect(log).toEqual(["lock 1", "release 1"]);
});

it("takes one seat for a capture, however often it is asked to start", async () => {
  const { pick, publish, finish, log } = setUp();
  await pick();
  await finish(Promise.all([publish(), publish()]));
  expect(log).toEqual(["lock 1", "live"]);
});

it("takes no seat when it is stopped before its turn", async () => {
  const { pick, publish, stop, finish, log } = setUp();
  await pick();
  const published = finish(publish());
  await finish(stop());
  expect(await published).toMatchObject({ name: "AbortError" });
  expect(log).toEqual([]);
});

it("frees the seat when the media server refuses the offer, and keeps the capture for the next press", async () => {
  const message = "WHIP POST failed: 403";
  const { pick, publish, finish, log } = setUp({ connect: () => Promise.reject(new Error(message)) });
  const { capture } = await pick();
  expect(await finish(publish())).toMatchObject({ message });
  await vi.advanceTimersByTimeAsync(10_000);
  expect(log).toEqual(["lock 1", "release 1"]);
  expect(capture.readyState).toBe("live");
});

it("ends a capture that can't be sent once another one was picked", async () => {
  let refuse = (_error: Error) => {};
  const { pick, publish, finish } = setUp({ connect: () => new Promise((_, reject) => (refuse = reject)) });
  const first = await pick();
  const published = finish(publish());
  await vi.advanceTimersByTimeAsync(0);
  const second = await pick();
  refuse(new Error("WHIP POST failed: 403"));
  await published;
  expect([first.capture.readyState, second.capture.readyState]).toEqual(["ended", "live"]);
});

it.each<[protection: string, defaults: FeatureDefaults, answer: Partial<PublisherSeat>]>([
  ["DRM", { drmDefault: "software" }, {}],
  ["the watermark", { forensicWatermarkDefault: "on" }, { forensic_watermark_enabled: false }],
])("sends nothing when %s is on and the service does not apply it", async (_protection, defaults, answer) => {
  sharedStore.set(currentWorkspaceSlugAtom, "harbour");
  applyFeatureDefaults(defaults);
  const connect = vi.fn();
  const { pick, publish, finish, log } = setUp({
    connect,
    lockSeat: async () =>
      ({ video_room_id: 3, stream_id: "s", server: { wsUrl: "ws://g/a/b" }, ...answer }) as PublisherSeat,
  });
  await pick();
  expect(await finish(publish())).toBeInstanceOf(Error);
  expect(connect).not.toHaveBeenCalled();
  expect(log).toEqual([expect.stringContaining("can't be"), "release 3"]);
});

it("drops a capture that waits when its user presents elsewhere, but not with a notice of this page", async () => {
  const { pick, publish, stop, noteOwnStart, finish } = setUp();
  await pick();
  await finish(publish());
  await finish(stop());
  const { capture } = await pick();
  noteOwnStart("1");
  expect(capture.readyState).toBe("live");
  noteOwnStart("99");
  expect(capture.readyState).toBe("ended");
});
