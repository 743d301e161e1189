import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { StageState } from "../../stores/meetingRoomState";
import { type ViewerStage, ViewerStateReporter } from "./viewerStateReporter";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

type Step = [atSeconds: number, change: StageState | Partial<ViewerStage>];

/** Replays stage changes and returns what the service received, and when. */
function reportsOf(steps: Step[], untilSeconds: number): string[] {
  const reports: string[] = [];
  const reporter = new ViewerStateReporter({
    send: (roomId, state) => reports.push(`${Date.now() / 1000}: ${state ?? roomId}`),
    hasStats: () => false,
    trackTransition: (_previous, next) => next,
  });
  let stage: ViewerStage = {
    roomId: "1",
    state: null,
    issuesKey: "",
    isConnected: true,
    mediaKey: undefined,
  };
  for (const [at, change] of steps) {
    vi.advanceTimersByTime(at * 1000 - Date.now());
    stage = { ...stage, ...(typeof change === "string" ? { state: change } : change) };
    reporter.update(stage);
  }
  vi.advanceTimersByTime(untilSeconds * 1000 - Date.now());
  reporter.stop();
  return reports;
}

const cases: [string, Step[], string[]][] = [
  ["the first state after a moment", [[0, "loading"]], ["1: loading"]],
  ["an empty stage", [[0, { roomId: null }]], ["1: null"]],
  [
    "a long seek is no stall",
    [
      [0, "playing"],
      [10, "seeking"],
      [30, "playing"],
    ],
    ["1: playing", "31: playing"],
  ],
  [
    "a stall counts after 5 s, its end at once",
    [
      [0, "playing"],
      [10, "stalled"],
      [17, "playing"],
    ],
    ["1: playing", "15: stalled", "18: playing"],
  ],
  [
    "dips close together count as one",
    [
      [0, "playing"],
      [10, "stalled"],
      [11, "playing"],
      [13, "stalled"],
    ],
    ["1: playing", "12: playing", "15: stalled"],
  ],
  [
    "dips apart count each for itself",
    [
      [0, "playing"],
      [10, "stalled"],
      [11, "playing"],
      [17, "stalled"],
    ],
    ["1: playing", "12: playing", "22: stalled"],
  ],
  [
    "other media is told at once",
    [
      [0, "playing"],
      [5, { mediaKey: "4K" }],
    ],
    ["1: playing", "5: playing"],
  ],
  [
    "after an outage the service hears a state that has stayed the same",
    [
      [0, "playing"],
      [5, { isConnected: false }],
      [8, { isConnected: true }],
    ],
    ["1: playing", "9: playing"],
  ],
  [
    "after an outage the service hears the old state, then the new one",
    [
      [0, "playing"],
      [5, { isConnected: false }],
      [6, "blocked"],
      [8, { isConnected: true }],
    ],
    ["1: playing", "8: playing", "9: blocked"],
  ],
];

test.each(cases)("%s", (_what, steps, reports) => expect(reportsOf(steps, 40)).toEqual(reports));
