import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { PublisherSeat } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { createHeldSeat, type HeldSeatDeps, type SeatPresentation } from "./heldSeat";
import type { StoredSeat } from "./seatRecord";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const FILM = { pipeline: "buffered", source: { streamType: "dam", assetId: "film" } } as const;
const SCREEN = { pipeline: "browser", source: { streamType: "webrtc" } } as const;

/** A page whose account gets the room R each time, and the log of what it asks of the service. */
function openPage(changes: Partial<HeldSeatDeps<string, string>> = {}, stored: StoredSeat | null = null) {
  const log: string[] = [];
  const page = { connection: "c1" as string | undefined, stored };
  const answers: (number | Promise<void>)[] = [];
  const seat = createHeldSeat<string, string>({
    connection: () => page.connection,
    heardAt: () => Date.now(),
    lock: async (request) => {
      log.push(`lock ${request}`);
      return { video_room_id: "R" } as PublisherSeat;
    },
    async release({ roomId, connection }) {
      log.push(`release ${roomId} ${connection}`);
      const answer = answers.shift();
      if (typeof answer === "number") throw testRefusal(answer);
      await answer;
    },
    keepBeating(onBeat) {
      onBeat();
      const timer = setInterval(onBeat, 10_000);
      return () => clearInterval(timer);
    },
    announce: (announcement) => void log.push(`ready ${announcement}`),
    askForList: () => void log.push("list?"),
    claim() {},
    storage: {
      read: () => page.stored,
      write(next) {
        page.stored = structuredClone(next);
      },
    },
    onGone() {},
    onEnd: ({ how, reason = "" }) => void log.push(`ended ${how} ${reason}`.trim()),
    ...changes,
  });
  const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
  return {
    ...seat,
    log,
    page,
    answers,
    pass,
    async present(what: SeatPresentation = SCREEN, ageMs = 0) {
      await seat.take(what.pipeline, what, new AbortController().signal);
      seat.announce("now");
      seat.takeEntry({ roomId: "R", ...what.source });
      await pass(ageMs);
      log.length = 0;
    },
    isHeld: () => seat.record() !== null,
  };
}
type OpenPage = ReturnType<typeof openPage>;

const YOUNG = 1_000;
const OLD = 11_000;
const OWN = { roomId: "R", streamType: "webrtc" } as const;
const OTHER = { roomId: "R", streamType: "dam", assetId: "film" } as const;

it.each<[what: string, ageMs: number, hear: (page: OpenPage) => unknown, outcome: string[]]>([
  ["the late end of the presentation before", YOUNG, ({ takeEnd }) => takeEnd("R", "superseded"), []],
  [
    "its end, told with a cause",
    YOUNG,
    ({ takeEnd }) => takeEnd("R", "released", "present-revoked"),
    ["ended released present-revoked"],
  ],
  ["its end", OLD, ({ takeEnd }) => takeEnd("R", "superseded"), ["ended superseded"]],
  ["the end of another room", OLD, ({ takeEnd }) => takeEnd("S", "superseded"), []],
  ["a list from before the start", YOUNG, ({ takeEntry }) => takeEntry(OTHER), []],
  [
    "another device's presentation in the same room",
    OLD,
    ({ takeEntry }) => takeEntry(OTHER),
    ["ended superseded"],
  ],
  ["a list without it, from a node that has just started", OLD, ({ takeAbsence }) => takeAbsence(), []],
  [
    "one refusal",
    OLD,
    ({ handlePublisherReadyFailed }) => handlePublisherReadyFailed({ reason: "seat_lost" }),
    [],
  ],
  ["another window's claim", YOUNG, ({ takeClaim }) => takeClaim(), ["ended claimed"]],
])("a presentation hears %s", async (_what, ageMs, hear, outcome) => {
  const page = openPage();
  await page.present(SCREEN, ageMs);
  hear(page);
  expect(page.log).toEqual(outcome);
  // The service's list decides, and shows that it goes on.
  await page.pass(10_000);
  if (outcome.length === 0) page.takeEntry(OWN);
  await page.pass(60_000);
  expect(page.isHeld()).toBe(outcome.length === 0);
  expect(
    page.log.filter((line) => line.startsWith("release")),
    "the seat may be another device's",
  ).toEqual([]);
});

it.each([
  ["when viewers have lost what a sleeping computer presents", false],
  ["of no loss if the service was down and has kept the seat", true],
])("tells %s", async (_what, isKept) => {
  const onGone = vi.fn();
  const page = openPage({ onGone });
  await page.present(FILM, 10_000);
  const heardAt = Date.now();
  vi.setSystemTime(heardAt + 600_000);
  await page.pass(10_000);
  if (isKept) page.takeEntry(OTHER);
  page.takeClaim();
  expect(onGone.mock.lastCall?.[0].lapsedAt).toBe(isKept ? undefined : heardAt + 30_000);
});

it("counts no heartbeat that was sent over a connection that had died in silence", async () => {
  const onGone = vi.fn();
  let heardAt = Date.now();
  const page = openPage({ onGone, heardAt: () => heardAt });
  await page.present(FILM);
  // The page notices after 15 s, and is back after 40 s.
  await page.pass(15_000);
  page.page.connection = undefined;
  await page.pass(25_000);
  page.page.connection = "c2";
  const lapsedAt = heardAt + 30_000;
  heardAt = Date.now();
  await page.pass(10_000);
  page.takeClaim();
  expect(onGone.mock.lastCall?.[0].lapsedAt).toBe(lapsedAt);
});

it("knows its film under the service's own name for it, unless another device may have replaced it", async () => {
  const page = openPage();
  await page.present(FILM, OLD);
  const listed = { ...OTHER, assetId: "copy" };
  page.takeEntry(listed);
  page.takeConnection();
  page.takeEntry(listed);
  expect(page.isHeld()).toBe(true);
  page.takeConnection();
  page.takeEntry({ ...OTHER, assetId: "another film" });
  expect(page.isHeld()).toBe(false);
});

it("ends when the service refuses it for twelve seconds, and asks in between", async () => {
  const page = openPage();
  await page.present(SCREEN, OLD);
  for (let count = 0; count < 3; count += 1) {
    page.handlePublisherReadyFailed({ reason: "seat_lost" });
    await page.pass(4_000);
  }
  expect(page.log).toEqual(["list?", "list?", "list?"]);
  page.takeAbsence();
  expect(page.log.at(-1)).toBe("ended refused seat_lost");
});

it("ends with the first list after another page has stopped it while it was young", async () => {
  const page = openPage();
  await page.present(FILM);
  page.takeEnd("R", "released");
  await page.pass(10_000);
  page.takeAbsence();
  expect(page.log.at(-1)).toBe("ended released");
});

it("says with the seat's end that another page has stopped it, before the film is forgotten", async () => {
  const onGone = vi.fn();
  const page = openPage({ onGone });
  await page.present(FILM, OLD);
  page.takeEnd("R", "released");
  expect(onGone.mock.lastCall?.[1]).toEqual({ how: "released" });
});

it("counts refusals anew over a new connection, whose node may know the seat", async () => {
  const page = openPage();
  await page.present(SCREEN, OLD);
  page.handlePublisherReadyFailed({ reason: "seat_lost" });
  await page.pass(12_000);
  page.takeConnection();
  page.handlePublisherReadyFailed({ reason: "seat_lost" });
  expect(page.isHeld()).toBe(true);
});

it("releases over each of its connections, the newest first, and never by the room alone", async () => {
  const page = openPage();
  await page.present();
  page.page.connection = "c2";
  await page.pass(10_000);
  page.answers.push(403, 403);
  expect(await page.release()).toEqual({ failure: null, isFreed: false });
  expect(page.log).toEqual(["release R c2", "release R c1"]);
});

it("releases over all its connections at once when its page is closed", async () => {
  const page = openPage();
  await page.present();
  page.page.connection = "c2";
  await page.pass(10_000);
  page.answers.push(new Promise(() => {}), new Promise(() => {}));
  void page.release({ isUnloading: true });
  expect(page.log.sort()).toEqual(["release R c1", "release R c2"]);
});

it("repeats a release while the service is away, but not once the next start has begun", async () => {
  const page = openPage();
  await page.present();
  page.answers.push(502, 502, 502);
  void page.release();
  await page.pass(1_500);
  expect(page.log).toEqual(["release R c1", "release R c1"]);
  await page.present(FILM);
  await page.pass(20_000);
  expect(page.log).toEqual([]);
});

it("waits with the next start for a release on its way, which could free that one's seat", async () => {
  const page = openPage();
  await page.present();
  page.answers.push(new Promise((resolve) => void setTimeout(resolve, 9_000)));
  void page.release();
  const next = page.present(FILM);
  await page.pass(8_900);
  expect(page.log).toEqual(["release R c1"]);
  await page.pass(200);
  await next;
  expect(page.isHeld()).toBe(true);
});

it("releases nothing for an outage that outlasted the seat: the person may present elsewhere", async () => {
  const page = openPage();
  await page.present();
  page.page.connection = undefined;
  page.answers.push(502, 502, 502, 502);
  void page.release();
  await page.pass(40_000);
  page.log.length = 0;
  page.page.connection = "c2";
  page.takeConnection();
  await page.pass(1_000);
  expect(page.log).toEqual([]);
});

it.each([
  [
    "ends when the service could not hear of it before the seat has lapsed",
    undefined,
    ["ended refused seat_lost"],
  ],
  ["goes on when the connection comes in time", "c2", []],
])("a presentation that is started without a connection %s", async (_rule, connection, outcome) => {
  const page = openPage();
  page.page.connection = undefined;
  await page.present(FILM, 19_000);
  page.page.connection = connection;
  await page.pass(60_000);
  expect(page.log).toEqual(outcome);
});

it("releases a seat that it got without a connection as soon as it has one", async () => {
  const page = openPage();
  page.page.connection = undefined;
  await page.present();
  expect(await page.release()).toEqual({ failure: null });
  page.page.connection = "c1";
  page.takeConnection();
  expect(page.log).toEqual(["release R c1"]);
});

it.each([
  ["is explained by a notice that came before", true],
  ["is explained by a notice that comes later", false],
])("a video that breaks off %s", async (_when, isToldFirst) => {
  const page = openPage();
  await page.present();
  const tell = () => page.takeEnd("R", "superseded");
  if (isToldFirst) tell();
  expect(page.lose()).toBe(isToldFirst);
  if (!isToldFirst) tell();
  await page.pass(60_000);
  expect(page.log).toEqual(["ended superseded"]);
});

it("doesn't explain a video that breaks off by a notice that the service's list has refuted", async () => {
  const page = openPage();
  await page.present(SCREEN, YOUNG);
  page.takeEnd("R", "superseded");
  await page.pass(OLD);
  page.takeEntry(OWN);
  expect(page.lose()).toBe(false);
});

it("frees the seat of a video that broke off, if nobody else has taken it in ten seconds", async () => {
  const page = openPage();
  await page.present();
  page.lose();
  await page.pass(9_900);
  expect(page.log).toEqual([]);
  await page.pass(200);
  expect(page.log).toEqual(["release R c1"]);
});

it("frees it at once when the page is closed before that", async () => {
  const page = openPage();
  await page.present();
  page.lose();
  await page.pass(2_000);
  void page.release({ isUnloading: true });
  expect(page.log).toEqual(["release R c1"]);
});

it("ends a release that the stop of another page's presentation has made needless: the next start may get the room", async () => {
  const page = openPage();
  await page.present();
  page.answers.push(503);
  void page.release();
  await page.pass(0);
  await page.releaseListed("S");
  await page.present();
  await page.pass(5_000);
  expect(page.log).not.toContain("release R c1");
});

it("a stop during the lock frees the seat that comes, unless another start waits for it", async () => {
  const grants: (() => void)[] = [];
  const lock = () =>
    new Promise<PublisherSeat>((resolve) => {
      grants.push(() => resolve({ video_room_id: "R" } as PublisherSeat));
    });
  const page = openPage({ lock });
  const [first, second, third] = [new AbortController(), new AbortController(), new AbortController()];
  const failures = [first, second].map(({ signal }) => page.take("a", SCREEN, signal).catch(() => {}));
  first.abort();
  grants[0]?.();
  await failures[0];
  expect(page.log).toEqual([]);
  second.abort();
  grants[1]?.();
  await failures[1];
  expect(page.log).toEqual(["release R c1"]);
  void page.take("b", SCREEN, third.signal);
});

describe("a lock that replaces what is live", () => {
  /** The film's service refuses with 409, and grants the room S after a second. */
  async function replace(isGranted: boolean, meanwhile: (page: OpenPage) => unknown, abort?: AbortSignal) {
    const page = openPage({
      async lock(request) {
        if (request === "buffered") return { video_room_id: "R" } as PublisherSeat;
        await new Promise((resolve) => setTimeout(resolve, 1_000));
        if (!isGranted) throw testRefusal(409);
        return { video_room_id: "S" } as PublisherSeat;
      },
    });
    const close = () => void page.log.push("closed");
    await page.present({ ...FILM, close }, OLD);
    const taken = page.take("next", SCREEN, abort ?? new AbortController().signal).catch(() => {});
    await page.pass(500);
    expect([page.record()?.roomId, page.log]).toEqual(["R", []]);
    meanwhile(page);
    expect(page.log).toEqual([]);
    await page.pass(1_000);
    await taken;
    return page;
  }
  const endsIt = (page: OpenPage) => {
    page.takeEnd("R", "superseded");
    page.takeAbsence();
    page.whenLost("buffered", () => page.log.push("lost"));
  };

  it("ends that once it is granted, whatever is heard of its end before", async () => {
    const page = await replace(true, endsIt);
    expect([page.record()?.roomId, page.log]).toEqual(["S", ["closed"]]);
    page.whenLost("buffered", () => page.log.push("lost"));
    expect(page.log).toEqual(["closed"]);
  });

  it("leaves it on air when it is refused", async () => {
    const page = await replace(false, () => {});
    await page.pass(60_000);
    expect([page.record()?.roomId, page.log]).toEqual(["R", []]);
  });

  it("ends it when it is refused, and another device has taken the seat meanwhile", async () => {
    const page = await replace(false, endsIt);
    expect([page.record(), page.log]).toEqual([null, ["ended superseded", "lost"]]);
  });

  it("gives it up only when it is refused, and frees no other device's seat", async () => {
    const page = await replace(false, ({ giveUp }) => giveUp("audience_gone"));
    expect([page.record(), page.log]).toEqual([null, ["ended refused audience_gone", "release R c1"]]);
  });

  it("frees the seat that comes for a start that was called off: the service has ended the former one", async () => {
    const called = new AbortController();
    const page = await replace(true, () => called.abort(), called.signal);
    expect([page.record(), page.log]).toEqual([null, ["closed", "release S c1"]]);
  });

  it("takes no second presentation on air when the first can't be ended", async () => {
    const page = openPage();
    const close = () => Promise.reject(new Error("The engine doesn't respond"));
    await page.present({ ...FILM, close });
    await expect(page.take("next", SCREEN, new AbortController().signal)).rejects.toThrow("engine");
    expect([page.record(), page.log]).toEqual([null, ["lock next", "release R c1"]]);
  });

  it("frees the seat of a start that is called off while the first one ends", async () => {
    const page = openPage();
    const called = new AbortController();
    await page.present({ ...FILM, close: () => called.abort() });
    await expect(page.take("next", SCREEN, called.signal)).rejects.toThrow("aborted");
    expect([page.record(), page.log]).toEqual([null, ["lock next", "release R c1"]]);
  });
});

it('says "publisher-ready" until the service tells of the presentation, but not for ever', async () => {
  const page = openPage();
  const start = async () => {
    await page.take("a", SCREEN, new AbortController().signal);
    page.log.length = 0;
    page.announce("now");
  };
  await start();
  expect(page.log).toEqual(["ready now"]);
  await page.pass(1_000);
  page.takeEntry(OWN);
  await page.pass(60_000);
  page.takeConnection();
  expect(page.log).toEqual(["ready now", "list?"]);

  await start();
  await page.pass(60_000);
  page.takeConnection();
  expect(page.log.filter((line) => line === "ready now")).toHaveLength(6);
});

it.each([
  ["the presentation before is told late", true],
  ["nothing is told", false],
])('says "publisher-ready" until a new node knows the seat, when %s', async (_what, isFormerTold) => {
  const page = openPage({
    announce() {
      page.log.push("ready");
      setTimeout(() => {
        page.handlePublisherReadyFailed({ reason: "no_video_room" });
        if (isFormerTold) page.takeEntry(OWN);
      }, 100);
    },
  });
  await page.take("a", SCREEN, new AbortController().signal);
  page.announce("now");
  await page.pass(11_000);
  page.log.length = 0;
  await page.pass(5_000);
  expect(page.log).toContain("ready");
});

const LEFT: StoredSeat = { roomId: "R", sources: [FILM.source], connections: ["c0"] };

it("goes on with a film after a reload if the service lists just that, and can free its seat", async () => {
  const page = openPage({}, LEFT);
  expect([page.isLeftover(OWN), page.isLeftover(OTHER)]).toEqual([false, true]);
  expect(page.resume("buffered", "again")).toBe(true);
  await page.release();
  expect(page.log).toEqual(["release R c1"]);
});

it.each<[whose: string, entry: typeof OWN | typeof OTHER, released: string[]]>([
  ["still lists it", OTHER, ["release R c0"]],
  ["lists another device's presentation in its room", OWN, []],
])("ends what a crash has left behind only if the service %s", async (_whose, entry, released) => {
  const page = openPage({}, LEFT);
  page.abandon();
  expect(page.isStopped(entry)).toBe(released.length > 0);
  page.takeEntry(entry);
  await page.pass(1_000);
  expect(page.log).toEqual(released);
  expect(openPage({}, page.page.stored).isStopped(entry)).toBe(false);
});

it("stays stored when the former page's film is given up while the new seat is awaited", async () => {
  const page = openPage({}, LEFT);
  const taken = page.present(SCREEN);
  page.abandon();
  await taken;
  await page.pass(31_000);
  expect(page.page.stored?.sources).toEqual([SCREEN.source]);
});

it("knows a late notice of its own presentation before from one of another device", async () => {
  const page = openPage();
  await page.present();
  await page.release();
  expect([page.isOwnRoom("R"), page.isOwnRoom("S")]).toEqual([true, false]);
  await page.pass(16_000);
  expect(page.isOwnRoom("R")).toBe(false);
});
