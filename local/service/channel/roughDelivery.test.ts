/*
 * Runs `roughDelivery` under seeded trouble and fake timers, and compares the order in which a
 * page hears the events. Each course goes through `hear`, which opens the trouble, sends, lets the
 * time pass and returns what arrived. The tests then look at the order within a room, the order
 * between rooms, and whether a seed repeats its course.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openRoughness } from "../core/roughness";
import type { Connection } from "./eventChannel";
import { roughDelivery } from "./roughDelivery";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** What a page hears while a presenter changes rooms, in the order in which it arrives. */
async function hear(setting: string, send: (send: (event: string, payload: object) => void) => unknown) {
  const heard: string[] = [];
  // An event becomes one line, such as "switch-source a3", or "stream-stopped old" when it has no
  // step.
  const deliver = (event: string, { roomId, step = "" }: { roomId: string; step?: unknown }) =>
    void heard.push(`${event} ${roomId}${step}`);
  const roughness = openRoughness(setting);
  if (!roughness) throw new Error("The service is not rough.");
  // Carries just what these courses use. The dismissal timer may fire within the 20 s, but it
  // returns before it calls `dismiss` unless that trouble is set.
  const connection = { caller: { name: "Tess" }, send: deliver } as unknown as Connection;
  const delivery = roughDelivery(roughness, connection);
  await send(delivery.send as never);
  // Outlasts the longest waits in these courses: 6 s for a missing successor, and up to 3 s for an
  // end that is told late.
  await vi.advanceTimersByTimeAsync(20_000);
  return heard;
}

test("news about two rooms overtake each other, but never those about one", async () => {
  const steps = Array.from({ length: 10 }, (_, step) => step);
  const course = (seed: number) =>
    hear(`${seed}:late`, (send) => {
      for (const step of steps) for (const roomId of ["a", "b"]) send("switch-source", { roomId, step });
    });
  const heard = await course(1);
  const of = (room: string) => heard.filter((one) => one.includes(` ${room}`));
  expect(of("a")).toEqual(steps.map((step) => `switch-source a${step}`));
  expect(of("b")).toEqual(steps.map((step) => `switch-source b${step}`));
  // This is the order of sending, a0, b0, a1, b1 and so on. Hearing exactly that would mean that
  // no delay had any effect.
  expect(heard).not.toEqual(steps.flatMap((step) => [`switch-source a${step}`, `switch-source b${step}`]));
  expect(await course(1)).toEqual(heard);
  expect(await course(2)).not.toEqual(heard);
});

test("the end of a replaced presentation is told after its successor's start, or never", async () => {
  const stopped = { roomId: "old", publisherId: "iris", reason: "superseded" };
  const [started, ended] = ["stream-started new", "stream-stopped old"];
  // Whether the end is told is a matter of chance, so several seeds are needed to see both
  // outcomes.
  const courses = await Promise.all(
    [1, 2, 3, 4, 5, 6].map((seed) =>
      hear(`${seed}:room`, (send) => {
        send("stream-stopped", stopped);
        send("stream-started", { roomId: "new", userId: "iris" });
      }),
    ),
  );
  expect(courses).toContainEqual([started]);
  expect(courses).toContainEqual([started, ended]);
  expect(courses).not.toContainEqual([ended, started]);
  // Without a successor the held end is told after 6 s.
  expect(await hear("1:room", (send) => send("stream-stopped", stopped))).toEqual([ended]);
});

test("refuses an unknown trouble", () => {
  expect(() => openRoughness("7:late,loud")).toThrow("ROUGH");
  expect(openRoughness(undefined)).toBeUndefined();
});
