// @vitest-environment jsdom
import { beforeEach, describe, expect, test, vi } from "vitest";
import { MixpanelEvent } from "./events";
import type { MixpanelClient } from "./mixpanelClient";
import { scrubEventProperties } from "./scrubEventProperties";
import { MixpanelService } from "./service";

const {
  DesktopSetFps,
  DesktopStartPublishing,
  DesktopStopPublishing,
  MeetingRoomDAMPlaybackSummary,
  MeetingRoomStartWatchingStream,
  MeetingRoomStopWatchingStream,
  TelemetryThrottled,
} = MixpanelEvent;

/**
 * One event as the fake client received it.
 */
type Sent = { name: string; props: Record<string, unknown> };
const person = { email: "ann@example.com", name: "Ann" };

/**
 * Ids from `identify` and profile writes go into one list, so a test can check their order.
 * `track` stores a copy, so changes made to the properties afterwards do not show up in what was
 * recorded.
 */
function fakeClient() {
  const sent: Sent[] = [];
  const registered: Record<string, unknown> = {};
  const profiles: unknown[] = [];
  const client = {
    get_distinct_id: () => "device-1",
    identify: (id: string) => profiles.push(id),
    register: (props: object) => Object.assign(registered, props),
    time_event: () => {},
    track: (name: string, props: Record<string, unknown>) => sent.push({ name, props: { ...props } }),
    track_pageview: () => {},
    unregister: (key: string) => delete registered[key],
    people: {
      set: (props: unknown) => profiles.push(props),
      set_once: (props: unknown) => profiles.push(props),
    },
  } as unknown as MixpanelClient;
  return { client, sent, registered, profiles };
}

/**
 * The loader hands over the client at once, so the service can send as soon as `init` has
 * resolved. `names` and `last` are functions because events are added after this returns.
 */
async function readyService() {
  const fake = fakeClient();
  const service = new MixpanelService(async (_token, onLoaded) => onLoaded(fake.client), "web");
  await service.init("token");
  const names = () => fake.sent.map(({ name }) => name);
  const last = () => fake.sent.at(-1)?.props ?? {};
  return { ...fake, service, names, last };
}

// The clock starts at 1,000,000 ms, which is why events below carry the time 1,000, in seconds.
beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000 });
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

describe("what is sent", () => {
  test("leaves out people and file names at any depth, and doesn't change the caller's objects", () => {
    const untouched = { list: [1, { deep: true }] };
    const props = {
      fileName: "Cut 3.MOV",
      userName: "Ann",
      nested: [{ email: "a@b.c", filename: "a.mp4" }],
      untouched,
      at: new Date(0),
    };
    // A deep copy taken beforehand; comparing `props` with itself would not reveal a change.
    const before = structuredClone(props);
    const scrubbed = scrubEventProperties(props);
    expect(scrubbed).toEqual({
      fileExtension: "mov",
      nested: [{ fileExtension: "mp4" }],
      untouched,
      at: new Date(0),
    });
    expect(props).toEqual(before);
    // `toBe` asks for the same object: a part with nothing to remove is not copied.
    expect(scrubbed.untouched).toBe(untouched);
    expect(scrubEventProperties(untouched)).toBe(untouched);
  });

  // Eight characters is the longest ending accepted as an extension.
  test.each([
    ["no extension", { fileName: "Makefile" }, {}],
    ["an extension of nine letters", { fileName: "a.abcdefghi" }, {}],
    ["an explicit extension wins", { fileName: "a.mov", fileExtension: "mxf" }, { fileExtension: "mxf" }],
  ])("%s", (_rule, props, expected) => expect(scrubEventProperties(props)).toEqual(expected));

  test("has the signed-in identity, which callers may not pass", async () => {
    const { service, last } = await readyService();
    service.identify("u1", person);
    // The name and the platform passed here lose to those of the service. `isGuest` gets through,
    // as the identity above does not set it.
    service.track(DesktopSetFps, { userName: "Bob", platform: "zoom", isGuest: true });
    expect(last()).toMatchObject({
      userName: "Ann",
      userEmail: "ann@example.com",
      platform: "web",
      isGuest: true,
    });
  });

  test("also goes to the page's own origin, even during unload", async () => {
    const { service } = await readyService();
    const sendBeacon = vi.fn();
    vi.stubGlobal("navigator", { sendBeacon });
    // A beacon is still delivered while the page goes away, when an ordinary request may be
    // cancelled.
    service.track(DesktopSetFps, {}, { unloading: true });
    expect(sendBeacon).toHaveBeenCalledWith("/track", expect.any(Blob));
    vi.unstubAllGlobals();
  });

  test("has its original time when the client loads late, also when it came before its start", async () => {
    const { client, sent, profiles } = fakeClient();
    // Replaced as soon as the promise below is created, so the test decides when the client
    // arrives.
    let load = () => {};
    const loaded = new Promise<void>((resolve) => {
      load = resolve;
    });
    const service = new MixpanelService(async (_token, onLoaded) => {
      await loaded;
      onLoaded(client);
    }, "web");
    // Tracked before `init`, and the next event before the client has loaded: both have to wait in
    // the service.
    service.track(DesktopStopPublishing);
    const starting = service.init("token");
    service.track(DesktopSetFps, { fps: 25 });
    service.setUserPropertiesOnce({ hasUsedWeb: true });
    // Three seconds pass before the events go out, yet both must keep the time 1,000 at which they
    // were tracked.
    vi.advanceTimersByTime(3_000);
    load();
    await starting;
    expect(sent).toMatchObject([
      { name: DesktopStopPublishing, props: { time: 1_000 } },
      { name: DesktopSetFps, props: { fps: 25, time: 1_000 } },
    ]);
    expect(profiles).toEqual([{ hasUsedWeb: true }]);
  });

  test("a throwing client does not reach the caller", async () => {
    const { service, client } = await readyService();
    // The service holds this same object, so replacing the method affects its next call.
    client.track = () => {
      throw new Error("storage is full");
    };
    expect(() => service.track(DesktopSetFps)).not.toThrow();
  });
});

describe("identity", () => {
  test("of two people identified before the client is there, only the second one's profile is written", async () => {
    const { client, profiles } = fakeClient();
    let load = () => {};
    // Resolves without handing over a client, so `init` finishes while the service is still
    // waiting for one.
    const service = new MixpanelService(async (_token, onLoaded) => {
      load = () => onLoaded(client);
    }, "web");
    service.identify("u1", person);
    service.identify("u2");
    service.setUserProperties({ plan: "pro" });
    await service.init("token");
    load();
    // Nothing of "u1" may be left, neither the id nor the name and address, or they would be
    // written to the wrong profile.
    expect(profiles).toEqual(["u2", { plan: "pro" }]);
  });

  test("leaving a guest session does not forget a signed-in user", async () => {
    const { service, registered } = await readyService();
    service.identify("u1", { ...person, isGuest: false });
    // With "guest" just a guest's identity is cleared, and Ann is signed in. The call without an
    // argument clears hers.
    service.clearIdentity("guest");
    expect(registered).toMatchObject({ userName: "Ann" });
    service.clearIdentity();
    expect(registered).not.toHaveProperty("userName");
  });
});

test("adds the current meeting to every event, except to a stop that names its own", async () => {
  const { service, last } = await readyService();
  // Two seats in the same meeting agree, so its id is used.
  service.setMeetingIdFromSeat([{ meetingId: "seat" }, { meetingId: "seat" }]);
  // The current meeting replaces the one the event brings.
  service.track(DesktopSetFps, { meetingId: "own" });
  expect(last().meetingId).toBe("seat");
  service.setMeetingId("route");
  // A stop can arrive after the user has moved on to another meeting, so it keeps its own id.
  service.track(DesktopStopPublishing, { meetingId: "own" });
  expect(last().meetingId).toBe("own");
  service.setMeetingId(null);
  expect(service.getMeetingId(), "a stop forgets the seat").toBeNull();
  // Seats in different meetings do not tell which is current, so there is none.
  service.setMeetingIdFromSeat([{ meetingId: "a" }, { meetingId: "b" }]);
  expect(service.getMeetingId()).toBeNull();
});

test("the 61st event within a minute is dropped, and the burst is reported once", async () => {
  const { service, sent, names } = await readyService();
  // 60 of the 63 are sent and three dropped; the drop is reported when the minute is over.
  for (let index = 0; index < 63; index += 1) service.track(DesktopSetFps);
  expect(names()).toHaveLength(60);
  vi.advanceTimersByTime(60_000);
  expect(sent.at(-1)).toMatchObject({
    name: TelemetryThrottled,
    props: { throttledEvent: DesktopSetFps, dropped: 3, limitPerMinute: 60 },
  });
  service.track(DesktopSetFps);
  // The 60 events, the report of the burst and the one just tracked, which the new minute lets
  // through.
  expect(names()).toHaveLength(62);
});

describe("media events", () => {
  const publish = { roomId: 7, assetId: "a", pipeline: "s3" };

  test("a repeat is dropped, a start after a stop is not", async () => {
    const { service, names } = await readyService();
    service.track(DesktopStartPublishing, publish);
    // A second later the same start still counts as a repeat. The stop that follows makes the
    // third start a new one.
    vi.advanceTimersByTime(1_000);
    service.track(DesktopStartPublishing, publish);
    service.track(DesktopStopPublishing, publish);
    service.track(DesktopStartPublishing, publish);
    expect(names()).toEqual([DesktopStartPublishing, DesktopStopPublishing, DesktopStartPublishing]);
  });

  test("in a flood, only a stop that closes a start gets through", async () => {
    const { service, names } = await readyService();
    service.track(DesktopStartPublishing, publish);
    // Of these 35 stops 30 are sent, which with the start makes 31. None of the rooms was started,
    // so no stop here closes anything.
    for (let room = 100; room < 135; room += 1) service.track(DesktopStopPublishing, { roomId: room });
    expect(names()).toHaveLength(31);
    // Over the limit too, but it ends the publish started above; losing it would leave that start
    // open.
    service.track(DesktopStopPublishing, publish);
    service.track(DesktopStopPublishing, { ...publish, assetId: "never started" });
    expect(names()).toHaveLength(32);
  });

  test("lets one playback summary for each watch through the limit", async () => {
    const { service, names } = await readyService();
    service.track(MeetingRoomStartWatchingStream, { streamId: "s", roomId: 7 });
    // Thirty summaries use up the limit, and with the watch event 31 are sent. The summary for
    // stream "s" belongs to that watch and gets through as the 32nd, while "t" was not watched and
    // is dropped.
    for (let room = 100; room < 130; room += 1) {
      service.track(MeetingRoomDAMPlaybackSummary, { roomId: room });
    }
    service.track(MeetingRoomDAMPlaybackSummary, { roomId: 7, streamId: "s" });
    service.track(MeetingRoomDAMPlaybackSummary, { roomId: 7, streamId: "t" });
    expect(names()).toHaveLength(32);
  });

  test("measures the durations itself", async () => {
    const { service, last } = await readyService();
    // 90.4 seconds become 90. `startedAt` serves the calculation and is not sent.
    service.track(DesktopStopPublishing, { ...publish, startedAt: Date.now() - 90_400 });
    expect(last()).toMatchObject({ duration: 90, publisherRoomId: "7", streamType: "DAM" });
    expect(last()).not.toHaveProperty("startedAt");
    // A start in the future, as after a clock change, gives 0 rather than a negative duration.
    service.track(DesktopStopPublishing, { roomId: 8, startedAt: Date.now() + 5_000 });
    expect(last().duration).toBe(0);
    // No `startedAt` is passed for a watch: the service remembers when this event came, and 4.6
    // seconds later the stop gets 5.
    service.track(MeetingRoomStartWatchingStream, { streamId: "s" });
    vi.advanceTimersByTime(4_600);
    service.track(MeetingRoomStopWatchingStream, { streamId: "s" });
    expect(last().duration).toBe(5);
  });
});
