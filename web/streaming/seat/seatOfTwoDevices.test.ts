import { beforeEach, expect, it, vi } from "vitest";
import type { GatewayAccess } from "../../../local/gateway/gatewayAccess";
import type { Connection, EventChannel } from "../../../local/service/channel/eventChannel";
import { type RoughDelivery, roughDelivery } from "../../../local/service/channel/roughDelivery";
import { openTable } from "../../../local/service/core/jsonTables";
import { randomNumbers } from "../../../local/service/core/randomNumbers";
import { openRoughness } from "../../../local/service/core/roughness";
import { handlePresenterEvents } from "../../../local/service/meeting/presenterEvents";
import { openSeats, type Seat } from "../../../local/service/meeting/seats";
import { openStreams } from "../../../local/service/meeting/streams";
import { ApiError } from "../../api/errors";
import type { PublisherSeat } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import type { StreamEntry } from "../../realtime/events/streams";
import { createHeldSeat, type HeldSeat } from "./heldSeat";
import type { ListedSource, StoredSeat } from "./seatRecord";

/*
 * A person with two devices, and a second window on the first, does a few things at random. Each page holds its seat by
 * `createHeldSeat`, and they speak with the local service, whose notices are late, doubled and out of order. When all is
 * quiet, whoever started last presents, and nobody else.
 */

const LATEST_MS = 5_000;
const FORGETS_MS = 6_000;
const QUIET_MS = 110_000;
const RUNS = Number(process.env.RUNS ?? 500);
const SHARE = "webrtc";

interface World {
  seed: number;
  isPassedByHeartbeat: boolean;
  tell?: (text: string) => void;
}

interface Row {
  name: string;
  browser: number;
  starts: number;
  /** Who took its latest seat, also before a reload. */
  taker: string;
  stored: StoredSeat | null;
  page: Page;
}

type Page = ReturnType<typeof openPage>;
type Service = ReturnType<typeof openService>;

const realTurn = setImmediate;
const turn = () => new Promise<void>((resolve) => void realTurn(resolve));

function openChances({ seed, tell }: World) {
  const random = randomNumbers(seed);
  const refusals = randomNumbers(seed + RUNS);
  const begunAt = Date.now();
  return {
    random,
    /** By a rule of the workspace, or by a presenter who keeps what they present elsewhere. */
    isRefusal: () => refusals() < 0.2,
    between: (low: number, high: number) => low + random() * (high - low),
    chance: (share: number) => random() < share,
    pick: <Item>(list: readonly Item[]): Item => list[Math.floor(random() * list.length)] as Item,
    log: (text: string) => tell?.(`${((Date.now() - begunAt) / 1000).toFixed(2).padStart(8)}  ${text}`),
  };
}
type Chances = ReturnType<typeof openChances>;

function openService({ between, chance, log }: Chances, { seed, isPassedByHeartbeat }: World) {
  const connections = new Map<string, Connection>();
  const handlers = new Map<string, (connection: Connection, payload: unknown) => void>();
  const channel = {
    on: (event: string, handler: typeof handlers extends Map<string, infer H> ? H : never) =>
      void handlers.set(event, handler),
    connections: () => [...connections.values()],
    sendTo: (_id: string, event: never, payload: never) => {
      for (const connection of connections.values()) connection.send(event, payload);
    },
  } as unknown as EventChannel;
  const attendance = { connections: channel.connections, meetingsOf: () => ["m"], onArrive() {} };
  const meetings = { permissions: () => ({ permissionRole: "admin", canPresent: true }) };
  const gateway = { running: async () => undefined } as unknown as GatewayAccess;
  gateway.get = async () => ({ wsUrl: "", createRoom: async () => 0 }) as never;
  const seats = openSeats({ seats: openTable<Seat>(), gateway });
  seats.isReusingRooms = chance(0.8);
  seats.isPassedByHeartbeat = isPassedByHeartbeat;
  const streams = openStreams({ channel, people: { get() {} }, attendance, meetings, seats } as never);
  handlePresenterEvents({ channel, seats, streams, consoles: { tellStarted() {} } } as never);

  const roughness = openRoughness(`${seed}:late,twice`);
  const rough = new Map<string, RoughDelivery>();
  let awayUntil = 0;
  let forgetsUntil = 0;
  const isForgetful = () => Date.now() < forgetsUntil;
  /** Who took each seat, and how it ended. */
  const takers = new WeakMap<Seat, string>();
  const ends = new Map<string, string>();
  let endedBy = "";
  const closings = new Map<string, () => void>();
  seats.onEnd((seat, { reason }) => {
    const taker = takers.get(seat) ?? "";
    ends.set(taker, `${reason}${endedBy}`);
    log(`service: the seat of ${taker} ends (${reason}${endedBy})`);
    closings.get(taker)?.();
  });

  return {
    ends,
    isAway: () => Date.now() < awayUntil,
    seat: () => seats.get("me"),
    taker: () => takers.get(seats.get("me") as Seat),
    connect(id: string, hear: (event: string, payload: never) => void) {
      const direct = { id, caller: { id: "me", name: id }, send: hear } as unknown as Connection;
      const delivery = roughDelivery(roughness as never, direct, LATEST_MS);
      rough.set(id, delivery);
      connections.set(id, { ...direct, send: delivery.send });
      this.receive(id, "request-streams-sync", {});
    },
    disconnect(id: string) {
      rough.get(id)?.close();
      connections.delete(id);
    },
    receive(id: string, event: string, payload: unknown) {
      const connection = connections.get(id);
      if (!connection || this.isAway()) return;
      if (event === "request-streams-sync") {
        const list = isForgetful() ? [] : streams.entriesIn("m");
        return connection.send("streams-sync", { type: "full", streams: list });
      }
      if (isForgetful()) {
        log(`service: refuses ${event} of ${id}`);
        const reason = event === "publisher-ready" ? "no_video_room" : "seat_lost";
        return connection.send("publisher-ready-failed", { reason });
      }
      handlers.get(event)?.(connection, payload);
    },
    async lock(taker: string, source: ListedSource, onClosed: () => void): Promise<PublisherSeat> {
      closings.set(taker, onClosed);
      endedBy = ` by ${taker}`;
      const damOptions = source.assetId ? { damType: "local" as const, assetId: source.assetId } : undefined;
      const streamType = source.streamType ?? SHARE;
      const taking = seats.take({
        userId: "me",
        workspaceSlug: "me",
        source: "meeting-room",
        streamType,
        damOptions,
        drmEnabled: false,
        forensicWatermarkEnabled: false,
      });
      endedBy = "";
      const seat = await taking;
      takers.set(seat, taker);
      log(`service: ${taker} gets room ${seat.roomId}`);
      return { video_room_id: seat.roomId } as PublisherSeat;
    },
    release(seat: { roomId: string; connection?: string }, why: string) {
      endedBy = `, ${why}`;
      const refusal = seats.release("me", { roomId: seat.roomId, connectionId: seat.connection });
      endedBy = "";
      log(`service: release over ${seat.connection} (${why}): ${refusal ?? "freed"}`);
      if (refusal) throw testRefusal(refusal === "free" ? 404 : 403);
    },
    restart() {
      awayUntil = Date.now() + between(500, 7_000);
      if (chance(0.5)) forgetsUntil = awayUntil + between(0, FORGETS_MS);
    },
    forget() {
      forgetsUntil = Date.now() + between(0, FORGETS_MS);
    },
    stop: seats.stop,
  };
}

let pages = 0;

function openPage(
  { between, chance, isRefusal, log }: Chances,
  service: Service,
  device: Row,
  devices: readonly Row[],
) {
  const id = `${device.name}${++pages}`;
  let connection: string | undefined;
  let connected = 0;
  let arrival = 0;
  let beat = () => {};
  let why = "";
  let start: AbortController | null = null;
  /** Who takes the seat that is held or asked for. */
  let taker = "";
  /** Who holds the presentation that a start is about to replace. */
  let replaced: string | null = null;
  const say = (text: string) => log(`${id}: ${text}`);

  /** An answer can be lost after the service has acted. */
  const request = async <Answer>(act: () => Answer | Promise<Answer>, slowShare = 0): Promise<Answer> => {
    const isReachable = () => page.isOnline && !page.isGone;
    const travel = (ms: number) => new Promise((resolve) => void setTimeout(resolve, ms));
    if (!isReachable()) {
      await travel(50);
      throw new ApiError("offline");
    }
    await travel(between(5, 250) + (chance(slowShare) ? between(1_000, 9_000) : 0));
    const answer = (async () => {
      if (service.isAway()) throw testRefusal(502);
      return act();
    })();
    answer.catch(() => {});
    await travel(between(5, 250));
    // The code of a page that has gone runs no further.
    if (page.isGone) return new Promise<never>(() => {});
    if (!isReachable()) throw new ApiError("offline");
    return answer;
  };
  const emit = (event: string, payload: object = {}) => {
    const from = connection;
    if (!from) return;
    // A connection keeps the order of what a page sends.
    arrival = Math.max(arrival, Date.now() + between(5, 150));
    setTimeout(() => service.receive(from, event, payload), arrival - Date.now());
  };

  const seat: HeldSeat = createHeldSeat<ListedSource, object>({
    connection: () => connection,
    heardAt: Date.now,
    lock: (source) => {
      const own = taker;
      const onClosed = () => {
        if (source.streamType === SHARE) setTimeout(() => page.loseMedia(own), between(50, 6_000));
      };
      const isRefused = seat.record() !== null && isRefusal();
      return request(() => {
        if (isRefused) throw testRefusal(403);
        return service.lock(own, source, onClosed);
      });
    },
    release: (held) => {
      const reason = why;
      return request(() => service.release(held, `${id} ${reason}`), held.isUnloading ? 0 : 0.03);
    },
    keepBeating(onBeat) {
      beat = () => {
        if (!connection) return;
        emit("publisher-heartbeat");
        onBeat();
      };
      const timer = setInterval(beat, 10_000);
      beat();
      return () => {
        clearInterval(timer);
        beat = () => {};
      };
    },
    announce: () => emit("publisher-ready"),
    askForList: () => emit("request-streams-sync"),
    claim() {
      for (const other of devices) {
        if (other === device || other.browser !== device.browser) continue;
        const { page: window } = other;
        setTimeout(() => !window.isGone && window.seat.takeClaim(), between(2, 40));
      }
    },
    storage: {
      read: () => device.stored,
      write(stored) {
        if (!page.isGone) device.stored = structuredClone(stored);
      },
    },
    onGone() {},
    onEnd({ how, reason }) {
      say(`ends ${taker}: ${how} ${reason ?? ""}`);
      page.told = `${how} ${reason ?? ""}`;
      page.shows = "idle";
    },
  });

  function hear(event: string, payload: never): void {
    if (page.isGone) return;
    const ownOf = (entry: StreamEntry) => ({
      roomId: entry.roomId,
      streamType: entry.streamType,
      assetId: entry.damMetadata?.assetId,
    });
    const { roomId, oldRoomId, reason, cause, streams } = payload as {
      roomId: string;
      oldRoomId: string;
      reason?: string;
      cause?: string;
      streams: StreamEntry[];
    };
    if (event === "stream-started") seat.takeEntry(ownOf(payload));
    if (event === "stream-superseded") seat.takeEnd(oldRoomId, "superseded", reason);
    if (event === "stream-stopped" && reason === "seat-released") seat.takeEnd(roomId, "released", cause);
    if (event === "publisher-ready-failed") seat.handlePublisherReadyFailed(payload);
    if (event !== "streams-sync") return;
    const [entry] = streams;
    if (!entry) {
      seat.takeAbsence();
      return;
    }
    if (seat.isLeftover(ownOf(entry)) && entry.streamType !== SHARE && seat.resume("buffered", {})) {
      say("goes on after a reload");
      taker = service.taker() ?? "";
      page.shows = "live";
    }
    seat.takeEntry(ownOf(entry));
  }

  const page = {
    id,
    seat,
    isOnline: true,
    isGone: false,
    shows: "idle" as "idle" | "starting" | "live",
    told: "",
    /** The latest start was refused, and the person told: what was presented before goes on, here or elsewhere. */
    isRefused: false,
    taker: () => taker,
    isConnected: () => connection !== undefined,
    connect() {
      if (connection || !page.isOnline || page.isGone) return;
      if (service.isAway()) return void setTimeout(page.connect, between(1_000, 3_000));
      const own = `${id}.${++connected}`;
      connection = own;
      service.connect(own, (event, payload) => connection === own && hear(event, payload));
      beat();
      seat.takeConnection();
    },
    disconnect() {
      if (connection) service.disconnect(connection);
      connection = undefined;
    },
    async start(source: ListedSource) {
      start?.abort();
      const own = new AbortController();
      const { signal } = own;
      start = own;
      replaced = seat.record() && page.shows === "live" ? taker : replaced;
      const former = replaced;
      taker = `${id}#${++device.starts}`;
      device.taker = taker;
      const ownTaker = taker;
      page.shows = "starting";
      page.isRefused = false;
      say(`starts ${source.assetId ?? SHARE} as ${taker}`);
      const pipeline = source.assetId ? "buffered" : "browser";
      why = "gives up an abandoned start";
      try {
        await seat.take(source, { pipeline, source }, signal);
        replaced = null;
        if (source.streamType === SHARE) await new Promise((go) => void setTimeout(go, between(300, 3_000)));
        if (signal.aborted || taker !== ownTaker || !seat.record()) return;
        if (source.streamType === SHARE && service.ends.has(ownTaker)) throw new Error("The room is closed");
        page.shows = "live";
        seat.announce({});
      } catch (error) {
        if (signal.aborted || taker !== ownTaker) return;
        page.told = `start failed: ${(error as Error).message}`;
        say(page.told);
        if (former && replaced === former && seat.record()) {
          page.isRefused = true;
          say(`goes on with ${former}`);
          taker = former;
          device.taker = former;
          replaced = null;
          page.shows = "live";
          return;
        }
        if (replaced) {
          replaced = null;
          page.shows = "idle";
          return;
        }
        page.shows = "idle";
        why = "start failed";
        seat.lose();
      }
    },
    stop() {
      say("stop");
      start?.abort();
      replaced = null;
      page.shows = "idle";
      why = "stop";
      void seat.release();
    },
    loseMedia(of: string) {
      if (page.isGone || !seat.record()) return;
      seat.whenLost("browser", () => {
        const isReplaced = replaced === of;
        if (!isReplaced && (taker !== of || page.shows !== "live")) return;
        say("loses its media");
        page.told = "media lost";
        page.shows = "idle";
        why = "media lost";
        seat.lose();
      });
    },
    leave(isCrash: boolean) {
      say(isCrash ? "crashes" : "closes");
      const isKeptForReload = seat.record()?.pipeline === "buffered";
      why = "page closes";
      if (!isCrash && !isKeptForReload) void seat.release({ isUnloading: true });
      start?.abort();
      page.shows = "idle";
      page.isGone = true;
      page.disconnect();
    },
  };
  page.connect();
  return page;
}

async function play(given: World) {
  pages = 0;
  const chances = openChances(given);
  const { between, chance, pick, log } = chances;
  const service = openService(chances, given);
  const devices: Row[] = [];
  for (const [name, browser] of [
    ["A", 1],
    ["B", 2],
    ["W", 1],
  ] as const) {
    devices.push({ name, browser, starts: 0, taker: "", stored: null } as unknown as Row);
  }
  const open = (device: Row) => {
    device.page = openPage(chances, service, device, devices);
  };
  for (const device of devices) open(device);

  /** Who shall present: the last Start that no Stop followed. Excused if its failure was explained to the person. */
  let wish: Row | null = null;
  let isExcused = false;
  let lastPress = { at: 0, device: null as Row | null };
  let stopped: { taker: string; page: Page; seconds: number } | null = null;
  const press = (device: Row): boolean => {
    // A hand needs time to reach the other device.
    if (device !== lastPress.device && Date.now() - lastPress.at < 800) return false;
    lastPress = { at: Date.now(), device };
    return true;
  };
  const begin = (device: Row) => {
    const { page } = device;
    if (page.isGone || page.shows === "starting" || !page.isConnected() || !press(device)) return;
    wish = device;
    isExcused = service.isAway();
    const assetId = pick([null, "film 1", "film 2"]);
    void page.start(assetId ? { streamType: "dam", assetId } : { streamType: SHARE });
  };
  /** A start that never had the seat leaves the presentation before it alone. */
  const giveUp = (device: Row) => {
    const taker = service.taker();
    const other = devices.find(
      (one) => one !== device && one.page.seat.record() && one.page.taker() === taker,
    );
    wish = ((device.page.shows === "starting" || device.page.isRefused) && other) || null;
    isExcused = wish !== null;
  };
  const leave = (isCrash: boolean) => {
    const device = pick(devices);
    if (device.page.isGone) return;
    if (wish === device) giveUp(device);
    device.page.leave(isCrash);
    // What the desktop app presented before a crash is ended at its next launch. A tab's storage goes with the tab.
    if (device.name !== "B") device.stored = null;
    else if (device.stored) device.stored.isStopped = true;
    setTimeout(() => open(device), between(500, 25_000));
  };
  const goOffline = (page: Page, ms: number) => {
    if (!page.isOnline || page.isGone) return;
    log(`${page.id}: offline for ${Math.round(ms / 1000)} s`);
    page.isOnline = false;
    page.disconnect();
    if (wish?.page === page && (ms > 15_000 || page.shows === "starting")) isExcused = true;
    setTimeout(() => {
      page.isOnline = true;
      page.connect();
    }, ms);
  };
  const stop = (): Row | null => {
    if (!wish || wish.page.shows === "idle" || !press(wish)) return null;
    const device = wish;
    giveUp(device);
    stopped = { taker: device.page.taker(), page: device.page, seconds: 0 };
    device.page.stop();
    return device;
  };
  const acts = {
    start: () => begin(pick(devices)),
    takeOver: () => begin(pick(devices.filter((one) => one !== wish))),
    stop,
    stopAndStart() {
      const device = stop();
      const next = device && chance(0.5) ? device : pick(devices);
      setTimeout(() => begin(next), next === device ? between(0, 500) : between(800, 3_000));
    },
    /** Started there; now the old one is stopped, if it doesn't know yet. */
    tidyUp() {
      const former = wish;
      if (former?.page.shows !== "live") return;
      acts.takeOver();
      const { page } = former;
      setTimeout(
        () => {
          if (former === wish || page.isGone || page.shows !== "live") return;
          page.stop();
        },
        between(800, 3_000),
      );
    },
    change: () => wish?.page.shows === "live" && begin(wish),
    reload() {
      const device = pick(devices);
      const { page } = device;
      if (page.isGone) return;
      const record = page.seat.record();
      const isFilm = device.stored !== null && record?.pipeline !== "browser" && page.shows !== "starting";
      if (wish === device && !isFilm) giveUp(device);
      page.leave(false);
      setTimeout(() => open(device), between(300, 2_500));
    },
    sleep: () => goOffline(pick(devices).page, between(5_000, 60_000)),
    crash: () => leave(true),
    close: () => leave(false),
    offline() {
      const { page } = pick(devices);
      const ms = chance(0.5) ? between(500, 12_000) : between(15_000, 70_000);
      goOffline(page, ms);
      const taker = page.taker();
      if (ms > 15_000)
        setTimeout(() => page.seat.record()?.pipeline === "browser" && page.loseMedia(taker), 15_000);
    },
    restart() {
      service.restart();
      log("service: away");
      for (const { page } of devices) {
        page.disconnect();
        setTimeout(page.connect, between(1_000, 3_000));
      }
      if (wish?.page.shows === "starting") isExcused = true;
    },
    forget: service.forget,
  };

  let at = 1_000;
  setTimeout(acts.start, at);
  for (let count = 1 + Math.floor(chances.random() * 4); count > 0; count -= 1) {
    at += chance(0.6) ? between(50, 4_000) : between(4_000, 40_000);
    const name = pick(Object.keys(acts) as (keyof typeof acts)[]);
    setTimeout(() => {
      log(`--- ${name}`);
      acts[name]();
    }, at);
  }

  const faults = new Set<string>();
  let excuses = 0;
  /** The four cases in which a page can't know better are only counted. */
  const note = (fault: string, isBeyondPages: boolean | undefined) => {
    if (isBeyondPages) excuses += 1;
    else faults.add(fault);
  };
  /** The list can't tell two devices apart that present the same film, so both go on. */
  const sharedSeats = new WeakSet<Seat>();
  const isSameFilm = () => {
    const seat = service.seat();
    const assetId = seat?.damOptions?.assetId;
    if (!seat || !assetId) return false;
    const holders = devices.filter(({ page }) => page.seat.record()?.sources[0]?.assetId === assetId);
    if (holders.some(({ page }) => page.taker() !== service.taker())) sharedSeats.add(seat);
    return sharedSeats.has(seat);
  };
  /** Stop was pressed on the former device before it was told, while the next one connected. */
  const isEndedByFormer = ({ name, taker }: Row) => {
    const [, former] = /(\w)\d+ (?:stop|page closes)$/.exec(service.ends.get(taker) ?? "") ?? [];
    return former !== undefined && former !== name;
  };

  let unwanted: { seat: Seat; since: number } | null = null;
  const watch = () => {
    const seat = service.seat();
    const taker = service.taker() ?? "";
    const isWanted = wish && (isExcused || wish.page.isRefused || taker.startsWith(wish.name));
    const isShared = isSameFilm();
    if (!seat || isWanted) unwanted = null;
    else if (unwanted?.seat !== seat) unwanted = { seat, since: Date.now() };
    if (unwanted && Date.now() - unwanted.since > 60_000) {
      note("a seat that nobody wants is kept", isShared);
      unwanted.since = Number.POSITIVE_INFINITY;
    }
    if (
      seat &&
      stopped?.taker === taker &&
      stopped.page.isOnline &&
      !stopped.page.isGone &&
      !service.isAway()
    ) {
      stopped.seconds += 1;
      // Just after a takeover the heartbeat of the former device has taken the seat along.
      if (stopped.seconds === 15) note("viewers see it long after its Stop", given.isPassedByHeartbeat);
    }
  };
  const watching = setInterval(watch, 1_000);
  const end = Date.now() + at + QUIET_MS;
  while (Date.now() < end) {
    vi.advanceTimersToNextTimer();
    await turn();
  }
  clearInterval(watching);

  const seat = service.seat();
  const wished = wish as Row | null;
  for (const device of devices) {
    const { page } = device;
    const record = page.seat.record();
    const isHolder = record !== null && seat?.isLive && (service.taker() === page.taker() || isSameFilm());
    if (wished === device && !isHolder && (record || !(isExcused || page.isRefused))) {
      const why = record ? "it says that it does" : page.told;
      note(`${device.name} was started last, and doesn't present: ${why}`, isEndedByFormer(device));
    }
    if (wished !== device && record && !isHolder) note(`${device.name} believes that it presents`, false);
  }
  service.stop();
  vi.clearAllTimers();
  return { faults: [...faults], excuses };
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  vi.spyOn(console, "log").mockReturnValue();
  return () => void vi.useRealTimers();
});

it.each([
  ["belongs to the connection that announced it", false],
  ["passes to the connection of each heartbeat", true],
])("whoever started last presents, and nobody else, if a seat %s", async (_rule, isPassedByHeartbeat) => {
  let excuses = 0;
  for (let seed = 1; seed <= RUNS; seed += 1) {
    const run = await play({ seed, isPassedByHeartbeat });
    excuses += run.excuses;
    if (run.faults.length === 0) continue;
    const lines: string[] = [];
    await play({ seed, isPassedByHeartbeat, tell: (text) => void lines.push(text) });
    expect.fail(`seed ${seed}: ${run.faults.join("; ")}\n${lines.join("\n")}`);
  }
  expect(excuses / RUNS).toBeLessThan(0.01);
});
