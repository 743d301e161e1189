import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { StrokeManager } from "./strokeManager";

beforeEach(() => void vi.useFakeTimers({ now: 100_000 }));
afterEach(() => void vi.useRealTimers());

function openStore(onStrokeExpired?: (id: string) => void) {
  const store = new StrokeManager(100, { onStrokeExpired });
  return {
    store,
    add: (id: string, ageMs: number, ttl = 10_000) =>
      store.addStroke({ id, userId: "u", roomId: "m", points: [], ttl, createdAt: Date.now() - ageMs }),
    ids: () => store.getStrokes().map(({ id }) => id),
  };
}

it("counts a mark's lifetime from its creation, not from its arrival", () => {
  const { add, ids } = openStore();
  add("fresh", 0);
  add("late", 7000);
  add("expired", 10_000);
  add("lasting", 50_000, 0);
  add("fresh", 0);
  expect(ids()).toEqual(["fresh", "late", "lasting"]);
  vi.advanceTimersByTime(3000);
  expect(ids()).toEqual(["fresh", "lasting"]);
  vi.advanceTimersByTime(7000);
  expect(ids()).toEqual(["lasting"]);
});

it("evicts the oldest of 100 marks for a new one, but not for one that is sent again", () => {
  const { add, ids } = openStore();
  for (let index = 0; index < 100; index++) add(`s${index}`, index === 40 ? 900 : 0);
  add("s3", 0);
  expect(ids()).toContain("s40");
  add("new", 0);
  expect(ids()).toHaveLength(100);
  expect(ids()).not.toContain("s40");
});

it("tells the oldest and the newest mark by their creation, and replaces all of them on a sync", () => {
  const { store, add, ids } = openStore();
  expect(store.getStats()).toEqual({ totalStrokes: 0, strokesByUser: {} });
  for (const [id, ageMs] of Object.entries({ middle: 20, old: 30, tied: 30, young: 10 })) add(id, ageMs);
  const { oldestStroke, newestStroke, strokesByUser } = store.getStats();
  expect([oldestStroke?.id, newestStroke?.id, strokesByUser]).toEqual(["old", "young", { u: 4 }]);
  store.syncStrokes(store.getStrokes().filter(({ id }) => id !== "old"));
  expect([ids(), store.size]).toEqual([["middle", "tied", "young"], 3]);
});

it("reports the strokes whose lifetime ended, not those that were cleared or pushed out by newer ones", () => {
  const expired: string[] = [];
  const { store, add } = openStore((id) => expired.push(id));
  add("oldest", 9000);
  for (let index = 0; index < 100; index++) add(`s${index}`, index < 2 ? 5000 : 0);
  vi.advanceTimersByTime(5000);
  store.clear();
  vi.advanceTimersByTime(10_000);
  expect(expired).toEqual(["s0", "s1"]);
});
