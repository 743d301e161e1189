// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { DesktopApi } from "../../src/shared/desktopApi";
import type { EngineSourceVideo, StreamingStatus } from "../../src/shared/streamingStatus";
import type { PublisherSeat } from "../api/meetingApi";
import { testRefusal } from "../api/testRefusal";
import { workAtom } from "../stores/activityState";
import { isPresentingAtom, presentationAtom, presentedSourceAtom } from "../stores/presentation";
import { type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { toast } from "../ui/toast";
import { isFileWithKey, switchInRoom } from "./sources";
import { isBufferedLiveAtom } from "./store/liveState";
import { createTestStreaming } from "./testStreaming";

const RUNS = Number(process.env.RUNS ?? 150);
const FILMS = ["f1", "f2", "f3"];
const WINDOWS = [1, 2, 3];

const idOf = (source: SelectedSource | null) => source?.damFile?.assetId ?? source?.windowId ?? null;

/** Numbers from 0 to 1 that the seed repeats. */
function createRandom(seed: number): () => number {
  let state = (seed * 2_654_435_761) % 4_294_967_296 || 1;
  return () => {
    state ^= state << 13;
    state ^= state >>> 17;
    state ^= state << 5;
    state >>>= 0;
    return state / 4_294_967_296;
  };
}

/** An engine and a service that take their time, and what viewers get of them. */
function openWorld(random: () => number) {
  const gone = new Set<string | number>();
  const pause = (maxMs: number) => new Promise((resolve) => setTimeout(resolve, random() * maxMs));
  let video: EngineSourceVideo = { type: "none" };
  let janus: "publishing" | "disconnected" = "disconnected";
  let room = 0;
  let film: string | null = null;
  const status = (): StreamingStatus => ({ source: { video }, publishers: { janus } });
  /** Responses and statuses arrive in the order in which they were sent. */
  const deliver = (arrive: () => void) => setTimeout(arrive, 50);
  const report = () => {
    const told = status();
    deliver(() => streaming.takeStatus(told));
  };
  const answer = async <Value>(change: () => Value): Promise<Value> => {
    await pause(400);
    const value = change();
    report();
    return new Promise((resolve) => deliver(() => resolve(value)));
  };
  const engine: Partial<DesktopApi["streaming"]> = {
    getStatus: () => answer(status),
    clearSource: () =>
      answer(() => {
        video = { type: "none" };
        return { success: true };
      }),
    setAudioEnabled: async () => ({ success: true }),
    setPreviewEnabled: async () => ({ success: true }),
    selectWindowSource: (windowId) =>
      answer(() => {
        if (gone.has(windowId)) return { success: false, reason: "id_not_in_list" as const };
        video = { type: "window", windowId };
        return { success: true };
      }),
    startJanusPublishing: () =>
      answer(() => {
        janus = "publishing";
        return { success: true };
      }),
    stopJanusPublishing: () =>
      answer(() => {
        janus = "disconnected";
        return { success: true };
      }),
  };
  const streaming = createTestStreaming({
    engine: () => engine as DesktopApi["streaming"],
    async lockSeat({ damOptions }) {
      await pause(1_000);
      if (random() < 0.15) throw testRefusal(403);
      room += 1;
      film = damOptions?.assetId ?? null;
      return {
        video_room_id: room,
        server: { wsUrl: "ws://g" },
        meetingWithRoles: [],
      } as never as PublisherSeat;
    },
    async releaseSeat(released) {
      await pause(800);
      if (released === String(room)) film = null;
    },
  });
  return {
    streaming,
    gone,
    pause,
    /** What viewers get. */
    seen: () => film ?? (janus === "publishing" ? (video.windowId ?? "a frozen frame") : null),
    switchTo(next: string): boolean {
      if (random() < 0.25 || gone.has(next) || film === null) return false;
      film = next;
      return true;
    },
    closeWindow(id: number): void {
      gone.add(id);
      if (video.windowId !== id) return;
      video = { type: "none" };
      report();
    },
  };
}

async function play(seed: number) {
  const random = createRandom(seed);
  const { streaming, gone, pause, seen, switchTo, closeWindow } = openWorld(random);
  const steps: string[] = [];
  const pick = <Value extends string | number>(all: readonly Value[]): Value | undefined => {
    const left = all.filter((one) => !gone.has(one));
    return left[Math.floor(random() * left.length)];
  };
  let switches: Promise<unknown> = Promise.resolve();
  const choose = () => {
    const id = pick<string | number>([...FILMS, ...WINDOWS]);
    // The lists ignore a press on what is selected.
    if (id === undefined || id === idOf(sharedStore.get(selectedSourceAtom))) return;
    steps.push(`choose ${id}`);
    if (typeof id === "number") return void streaming.selectSource({ type: "window", windowId: id });
    const source: SelectedSource = { type: "dam", damFile: { assetId: id, name: id, damType: "local" } };
    if (!sharedStore.get(isBufferedLiveAtom) || sharedStore.get(workAtom).length > 0)
      return void streaming.selectSource(source);
    const change = switchInRoom(source);
    switches = switches
      .then(() => pause(900))
      .then(() => (switchTo(id) ? change.confirm() : change.refuse()));
  };
  const acts = {
    choose,
    toggle() {
      steps.push(`toggle ${sharedStore.get(isPresentingAtom) ? "off" : "on"}`);
      void streaming.toggleStreaming();
    },
    remove() {
      const film = pick(FILMS);
      if (film === undefined) return;
      steps.push(`remove ${film}`);
      gone.add(film);
      void streaming.withdraw(isFileWithKey(film));
    },
    close() {
      const id = pick(WINDOWS);
      steps.push(`close ${id}`);
      if (id !== undefined) closeWindow(id);
    },
  };
  const names = ["choose", "choose", "choose", "toggle", "toggle", "remove", "close"] as const;
  const later = Array.from(
    { length: 2 + Math.floor(random() * 5) },
    () => names[Math.floor(random() * 7)] ?? "choose",
  );
  for (const name of ["choose", "toggle", ...later] as const) {
    acts[name]();
    await vi.advanceTimersByTimeAsync(random() * (random() < 0.5 ? 400 : 3_000));
  }
  await vi.advanceTimersByTimeAsync(60_000);
  const selected = idOf(sharedStore.get(selectedSourceAtom));
  const presented = idOf(sharedStore.get(presentedSourceAtom));
  const faults = [
    sharedStore.get(workAtom).length > 0 && "never comes to rest",
    seen() !== presented && `viewers get ${seen()}, the page names ${presented}`,
    presented !== null && gone.has(presented) && "what is gone stays on air",
    selected !== null && gone.has(selected) && "what is gone stays selected",
    sharedStore.get(isPresentingAtom) !== (seen() !== null) &&
      `phase ${sharedStore.get(presentationAtom).phase}`,
  ].filter(Boolean);
  return faults.length > 0 ? [`seed ${seed}: ${faults.join("; ")} (${steps.join(", ")})`] : [];
}

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
  vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
});
afterEach(() => vi.useRealTimers());

it("whatever the presenter does next, the page ends up with what viewers get", async () => {
  const faults: string[] = [];
  for (let seed = 1; seed <= RUNS; seed++) faults.push(...(await play(seed)));
  expect(faults).toEqual([]);
});
