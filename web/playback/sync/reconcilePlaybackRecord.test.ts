import { expect, test } from "vitest";
import type { PlaybackRecord } from "../../realtime/events/playback";
import {
  buildPlaybackCommand,
  diffRecordAgainstPlayerClamped,
  type LocalView,
  type PlayerDiff,
  reconcilePlaybackRecord,
  type SimplePlayerState,
} from "./reconcilePlaybackRecord";
import { testRecord } from "./testing/records";

type Fields = Partial<PlaybackRecord>;

/** The previous record plays, and has reached 12 s when the new one is anchored. */
function actionFor(
  fields: Fields,
  local: Partial<LocalView> & { atEnd?: boolean },
  before: Fields | null = {},
) {
  const previous = before && testRecord({ state: "playing", ...before });
  const record = testRecord({ state: "playing", anchorPos: 12, anchorServerMs: 2000, ...fields });
  const view = { intentPlay: true, seekOpen: "seekTarget" in local, seekTarget: null, ...local };
  return reconcilePlaybackRecord(record, previous, view, 2000, { atEnd: local.atEnd }).action;
}

const SHORT_LOOP = { loop: true, duration: 10 };

test.each<[string, Parameters<typeof actionFor>, string | undefined]>([
  ["a small move is no jump", [{ anchorPos: 12.2 }, {}], undefined],
  ["a jump", [{ anchorPos: 13 }, {}], "seek"],
  ["a jump to the open seek's target", [{ anchorPos: 13 }, { seekTarget: 13.04 }], undefined],
  ["a jump that this player sent", [{ anchorPos: 13 }, { selfAnchorPos: 13 }], undefined],
  ["this player's held pause", [{ state: "paused", anchorPos: 11 }, { selfPausePos: 11 }], "pause"],
  ["somebody's held pause", [{ state: "paused", anchorPos: 11 }, {}], "seek"],
  ["a real-time viewer's pause", [{ state: "paused", anchorPos: 10.5, pipe: "webrtc" }, {}], "pause"],
  [
    "a loop's wrap",
    [{ anchorPos: 0.1, loop: true, duration: 12.05 }, {}, { loop: true, duration: 12.05 }],
    undefined,
  ],
  // For the service, each round of a short film begins a little earlier than it does.
  ["a short loop that ends", [{ anchorPos: 2 }, {}, SHORT_LOOP], undefined],
  [
    "a jump to where the service takes a short loop to be",
    [{ anchorPos: 2, ...SHORT_LOOP }, {}, SHORT_LOOP],
    "seek",
  ],
  ["a player at the end does not restart", [{}, { atEnd: true }], "pause"],
  ["a stall during a paused seek", [{ state: "stalled" }, { intentPlay: false, seekTarget: 3 }], undefined],
  ["a stall during a playing seek", [{ state: "stalled" }, { seekTarget: 3 }], "pause"],
  ["a first record far from the open seek", [{}, { seekTarget: 3 }, null], "seek"],
  ["a first record that plays", [{}, { intentPlay: false }, null], "play"],
  [
    "a frame step",
    [{ state: "paused", anchorPos: 10.04 }, { intentPlay: false }, { state: "paused" }],
    "pause",
  ],
])("%s", (_name, input, action) => expect(actionFor(...input)).toBe(action));

test.each<[Parameters<typeof buildPlaybackCommand>, object]>([
  [
    ["pause", 12.3, false, { pauseAtFileTime: 12.28, fileFrame: 368 }],
    { pauseAtFileTime: 12.28, fileFrame: 368 },
  ],
  [["pause", 12.3, false, { pauseAtFileTime: 12.28, fileFrame: 3.5 }], { pauseAtFileTime: 12.28 }],
  [["pause", Number.NaN, false], {}],
  [["backward", -1, false], { pauseAtFileTime: 0, step: "backward" }],
  [["seek", Number.NaN, false], { action: "seek", position: 0 }],
])("buildPlaybackCommand%j", (input, body) => {
  expect(buildPlaybackCommand(...input)).toStrictEqual({ action: "pause", ...body });
});

test.each<[string, Fields, Partial<SimplePlayerState>, Partial<PlayerDiff>]>([
  ["paused within the tolerance", {}, { currentTime: 10.08 }, {}],
  ["paused beyond it", {}, { currentTime: 10.2 }, { action: "seek", position: 10 }],
  ["a start needs no position when near", { state: "playing" }, { currentTime: 10.3 }, { action: "play" }],
  [
    "across a loop's wrap",
    { state: "playing", anchorPos: 59.95, loop: true },
    { currentTime: 0.05, isPlaying: true },
    { loop: true },
  ],
  ["a stalled record moves nothing", { state: "stalled" }, { isPlaying: true }, {}],
  ["the end is its last frame", { state: "ended", anchorPos: 60 }, {}, { action: "pause", position: 59.75 }],
])("diffRecordAgainstPlayerClamped: %s", (_name, fields, player, diff) => {
  const state = { currentTime: 0, isPlaying: false, loop: false, ...player };
  expect(diffRecordAgainstPlayerClamped(testRecord(fields), state, 0, 0.5)).toEqual({
    action: null,
    position: null,
    ...diff,
  });
});
