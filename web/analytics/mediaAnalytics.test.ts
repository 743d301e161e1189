// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";

type Sent = { name: string; props: Record<string, unknown> };
const analytics = vi.hoisted(() => ({ sent: [] as Sent[] }));

vi.mock("mixpanel-browser/dist/mixpanel-core.cjs", () => ({
  default: {
    init: (_token: string, { loaded }: { loaded: (client: object) => void }) => {
      const { sent } = analytics;
      loaded({
        get_distinct_id: () => "device-1",
        register: () => {},
        track: (name: string, props: Record<string, unknown>) => sent.push({ name, props }),
        track_pageview: () => {},
        unregister: () => {},
      });
    },
  },
}));

/** A page that loads: fresh modules over the same storage. Each has its own list of sent events. */
async function openPage({ ready = true } = {}) {
  vi.resetModules();
  const sent: Sent[] = [];
  analytics.sent = sent;
  const publishes = await import("./mediaAnalytics");
  const { mixpanelService } = await import("./service");
  const connect = () => mixpanelService.init("token");
  if (ready) await connect();
  const scenario = () =>
    sent.map(({ name, props }) =>
      name === "desktopStartPublishing"
        ? `start ${props.roomId} ${props.startReason ?? ""}`.trim()
        : `stop ${props.roomId} ${props.endReason}`,
    );
  const last = () => sent.at(-1)?.props ?? {};
  return { ...publishes, connect, scenario, last };
}

function leavePage() {
  window.dispatchEvent(Object.assign(new Event("pagehide"), { persisted: false }));
}

const file = (roomId: string, assetId = "a.mp4") => ({ roomId, assetId, pipeline: "s3" });

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000_000_000 });
  localStorage.clear();
  sessionStorage.clear();
});

test("a second publish of a kind ends the first before it starts", async () => {
  const page = await openPage();
  page.startLivePublish("dam", file("1"));
  page.startLivePublish("dam", file("2"));
  page.endLivePublishes({ endReason: "stop" });
  page.endLivePublishes({ endReason: "stop" });
  expect(page.scenario()).toEqual(["start 1", "stop 1 replaced", "start 2", "stop 2 stop"]);
});

test("a start waits for its properties, keeps its time, and always goes before its stop", async () => {
  const page = await openPage();
  const record = { ...file("1"), startedAt: 999_990_000, fps: 0 };
  page.startLivePublish("webrtc", record, { refresh: async () => ({ roomId: "1", outputFps: 25 }) });
  expect(page.scenario()).toEqual([]);
  await vi.runAllTimersAsync();
  expect(page.scenario()).toEqual(["start 1"]);
  expect(page.last()).toMatchObject({ outputFps: 25 });
  expect(record).toEqual({ roomId: "1", outputFps: 25, startedAt: 999_990_000 });

  page.startLivePublish("dam", file("2"), { refresh: () => new Promise(() => {}) });
  page.endLivePublishes({ kinds: ["dam"], endReason: "stop" });
  expect(page.scenario().slice(1)).toEqual(["start 2", "stop 2 stop"]);
});

test("before analytics is ready starts and stops wait, with the right duration", async () => {
  const page = await openPage({ ready: false });
  page.startLivePublish("dam", file("1"));
  vi.advanceTimersByTime(4_000);
  page.endLivePublishes({ endReason: "stop" });
  page.startLivePublish("dam", file("2"));
  vi.advanceTimersByTime(60_000);
  await page.connect();
  expect(page.scenario()).toEqual(["start 1", "stop 1 stop", "start 2"]);
  page.endLivePublishes({ endReason: "stop" });
  expect(page.last().duration).toBe(60);
});

test("a reload while a file is presented counts as two publishes", async () => {
  const page = await openPage();
  page.startLivePublish("dam", file("1"));
  leavePage();
  expect(page.scenario()).toEqual(["start 1", "stop 1 unload"]);
  const next = await openPage();
  expect(next.resumeLivePublish("dam", file("1"))).toBe(true);
  expect(next.reportOrphanedLivePublishes("1")).toBe(0);
  expect(next.scenario()).toEqual(["start 1 resumed"]);
});

test("a publish that goes on after a reload stays one, with its first start time", async () => {
  const page = await openPage();
  page.startLivePublish("webrtc", { roomId: "1", streamId: "s" });
  const next = await openPage();
  expect(next.resumeLivePublish("webrtc", { roomId: "1" })).toBe(true);
  vi.advanceTimersByTime(30_000);
  next.endLivePublishes({ endReason: "stop" });
  expect(next.scenario()).toEqual(["stop 1 stop"]);
  expect(next.last()).toMatchObject({ duration: 30, streamId: "s" });
});

test("a publish whose page crashed ends once, at its last heartbeat", async () => {
  const page = await openPage();
  page.startLivePublish("webrtc", { roomId: "1" });
  vi.advanceTimersByTime(20_000);
  page.touchLivePublishes();
  vi.advanceTimersByTime(500_000);
  const next = await openPage({ ready: false });
  expect(next.reportOrphanedLivePublishes("1")).toBe(0);
  expect(next.reportOrphanedLivePublishes("1")).toBe(0);
  await next.connect();
  expect(next.scenario()).toEqual(["stop 1 orphan"]);
  expect(next.last()).toMatchObject({ duration: 20, durationEstimated: true, endedBy: "orphan" });
  expect(next.reportOrphanedLivePublishes()).toBe(0);
});

test("a page that crashes before the start was sent leaves no stop event", async () => {
  const page = await openPage({ ready: false });
  page.startLivePublish("webrtc", { roomId: "1" });
  const next = await openPage();
  expect(next.reportOrphanedLivePublishes("1")).toBe(0);
  expect(next.resumeLivePublish("webrtc", { roomId: "1" })).toBe(true);
  expect(next.scenario()).toEqual(["start 1 resumed"]);
});

test("a new publish in the same room doesn't hide the end of a crashed one", async () => {
  const page = await openPage();
  page.startLivePublish("dam", file("1"));
  vi.advanceTimersByTime(60_000);
  const early = await openPage({ ready: false });
  early.reportOrphanedLivePublishes("1");
  early.startLivePublish("dam", file("1"));
  await early.connect();
  expect(early.scenario()).toEqual(["stop 1 orphan", "start 1"]);

  const next = await openPage();
  expect(next.resumeLivePublish("dam", file("1", "b.mp4"))).toBe(true);
  expect(next.scenario()).toEqual(["stop 1 orphan", "start 1 resumed"]);
});

test("continues neither another tab's publish nor one that is a day old", async () => {
  const page = await openPage();
  page.startLivePublish("webrtc", { roomId: "1" });
  sessionStorage.clear();
  const otherTab = await openPage();
  expect(otherTab.resumeLivePublish("webrtc", { roomId: "1" })).toBe(false);
  vi.advanceTimersByTime(25 * 3_600_000);
  expect(otherTab.reportOrphanedLivePublishes()).toBe(0);
});

test("the newest eight publishes are kept", async () => {
  const page = await openPage();
  for (let room = 1; room <= 9; room += 1) {
    page.rememberLivePublish("dam", file(String(room)));
    page.endLivePublishes({ endReason: "unload", unloading: true });
    vi.advanceTimersByTime(1_000);
  }
  expect(Object.keys(JSON.parse(localStorage.getItem("mp-live-publishes") ?? ""))).toEqual([..."23456789"]);
});

test("broken storage is read as empty", async () => {
  localStorage.setItem(
    "mp-live-publishes",
    '{"1":{"kind":"dam"},"2":null,"3":{"savedAt":1000000000,"kind":"x"}}',
  );
  sessionStorage.setItem("mp-tab-publishes", "[1");
  const page = await openPage();
  expect(page.reportOrphanedLivePublishes()).toBe(0);
  expect(page.resumeLivePublish("dam", file("1"))).toBe(false);
});

const refused = ["start 1", "stop 1 switch", "start 1", "stop 1 refused", "start 1 switch-refused"];
const kept = refused.slice(0, 3);

test.each([
  ["the service refuses the new file", "playback-error", { roomId: "1", assetId: "dir/b.mp4" }, refused],
  ["a bare text refuses whatever is pending", "playback-error", "no such file", refused],
  ["an error of another file", "playback-error", { roomId: 1, assetId: "c.mp4" }, kept],
  ["an error of another room", "playback-error", { roomId: "2" }, kept],
] as const)("a switch to another file: %s", async (_case, event, payload, expected) => {
  const page = await openPage();
  const before = file("1", "a.mp4");
  page.startLivePublish("dam", before);
  page.endLivePublishes({ roomId: "1", endReason: "switch", keepSeatMeeting: true });
  const after = file("1", "b.mp4");
  page.startLivePublish("dam", after);
  page.setPendingPublishRecord(after, { kind: "dam", record: before });
  page.mediaAnalyticsSocketHandlers()[event](payload);
  expect(page.scenario()).toEqual(expected);
});

test("a confirmed switch cannot be refused any more, and carries the real protection", async () => {
  const page = await openPage();
  const record = { ...file("1", "b.mp4"), drm: false };
  page.startLivePublish("dam", record);
  page.setPendingPublishRecord(record);
  const handlers = page.mediaAnalyticsSocketHandlers();
  handlers["dam-source-changed"]({ roomId: "1", damStats: { assetId: "b", drmConfig: { widevine: {} } } });
  expect(record.drm).toBe(true);
  handlers["playback-error"]({ roomId: "1" });
  expect(page.scenario()).toEqual(["start 1"]);
});
