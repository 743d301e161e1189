import { describe, expect, test } from "vitest";
import type { Echo } from "../../sync/reconcilePlaybackRecord";
import {
  createPlaybackEngineState,
  type EngineSeek,
  type PlaybackEngineCommand,
  type PlaybackEngineSnapshot,
  type PlaybackEngineState,
} from "./engineState";
import { playbackReducer } from "./playbackReducer";

type Given = Partial<PlaybackEngineState>;
/** Effects are written as their name and position; `state` lists only what matters. */
type Case = [name: string, given: Given, command: PlaybackEngineCommand, effects: string[], state?: object];

const playing = { intent: { play: true, loop: false } };
const looping = { intent: { play: false, loop: true } };
const webrtc = { mode: { pipe: "webrtc" } } as const;
const channel = {
  mode: { pipe: "dam-mp-live" },
  media: { duration: 300, elementDuration: 100, live: true },
} as const;
const growing = {
  mode: { pipe: "dam-s3-progressive" },
  media: { duration: 60, elementDuration: 60, live: true },
} as const;
const seeking = (kind: EngineSeek["kind"], target: number, resumeAfter = false): Given => ({
  seek: { kind, target, resumeAfter, issuedAt: 0 } as EngineSeek,
});
const closed = { seek: { kind: "none" } };

const stateOf = (given: Given) =>
  createPlaybackEngineState({
    mode: { pipe: "dam-s3-vod" },
    media: { duration: 60, live: false },
    anchor: { assetTime: 10, stampedAt: 100 },
    ...given,
  });

function check(...[_name, given, command, effects, state = {}]: Case) {
  const result = playbackReducer(stateOf(given), command);
  const written = result.effects.map((effect) => {
    const { to, at, videoTime, control } = effect as Record<string, unknown>;
    const position = to ?? at ?? videoTime;
    return [control ?? effect.e, position === undefined ? [] : Number(Number(position).toFixed(3))]
      .flat()
      .join(" ");
  });
  expect(written).toEqual(effects);
  expect(result.state).toMatchObject(state);
}

const echo = (fields: Partial<Echo>, play = false): PlaybackEngineCommand => ({
  t: "echo",
  intent: { play, loop: false },
  videoTime: 30,
  updatedAt: 200,
  fullUpdate: true,
  ...fields,
});

const hydrate = (fields: Partial<PlaybackEngineSnapshot>): PlaybackEngineCommand => ({
  t: "hydrate",
  snapshot: {
    mode: { pipe: "dam-s3-vod" },
    media: { duration: 60, live: false },
    intent: { play: false, loop: false },
    videoTime: 30,
    updatedAt: 200,
    hlsReady: true,
    ...fields,
  },
});

// biome-ignore format: one case per line
test.each<[string, Given, PlaybackEngineCommand]>([
  ["a hold while paused", {}, { t: "pressHold" }],
  ["a hold during a seek", { ...playing, ...seeking("in-flight", 5) }, { t: "pressHold" }],
  ["the element's pause under a hold", { ...playing, pressHold: true }, { t: "elementPause" }],
  ["the element's pause between two rounds", { ...playing, awaitsRound: true }, { t: "elementPause" }],
  ["a round that something has overtaken", playing, { t: "round" }],
  ["the end without loop", {}, { t: "end" }],
  ["a second end", { ...looping, endLatch: { handled: true } }, { t: "end" }],
  ["a frame short of the seek's target", seeking("in-flight", 30), { t: "frame", pts: 29.4 }],
  ["a real-time frame that trails a pause", webrtc, { t: "frame", pts: 10.2 }],
  ["a real-time frame near a paused seek", { ...webrtc, ...seeking("in-flight", 30) }, { t: "frame", pts: 30.2 }],
  ["a resolution while a seek waits", seeking("manifest-wait", 30), { t: "seekResolved", at: 2 }],
  ["an echo older than the anchor", {}, echo({ updatedAt: 99 })],
  ["a snapshot older than the anchor", {}, hydrate({ updatedAt: 99 })],
])("%s changes nothing", (_name, given, command) => {
  const state = stateOf(given);
  const result = playbackReducer(state, command);
  expect(result.state).toBe(state);
  expect(result.effects).toEqual([]);
});

describe("controls and the element", () => {
  // biome-ignore format: one case per line
  test.each<Case>([
    ["play", {}, { t: "play" }, ["arm", "video.play", "play 10"], { ...playing, seek: { kind: "in-flight" } }],
    ["pause closes a seek", seeking("in-flight", 30), { t: "pause", at: 9 }, ["video.pause", "pause 9"], closed],
    ["seek", playing, { t: "seek", to: 30 }, ["arm", "hls.seek 30", "seek 30"], { seek: { resumeAfter: true } }],
    ["seek in a film that is being uploaded", growing, { t: "seek", to: 30 }, ["arm", "hls.seek 30", "seek 30"]],
    ["seek past the ingest edge", channel, { t: "seek", to: 120 }, ["ingestPending", "seek 120"], { seek: { kind: "ingest-wait" } }],
    ["seek back from it", { ...channel, ...seeking("ingest-wait", 120) }, { t: "seek", to: 100 }, ["arm", "hls.seek 100", "ingestPending", "seek 100"]],
    ["step", playing, { t: "previous", to: 9.96 }, ["arm", "video.seekElement 9.96", "backward 9.96"], { intent: { play: false } }],
    ["the end of a loop", looping, { t: "end" }, ["hls.seek 0", "awaitRound"], { intent: { play: true }, endLatch: { handled: true }, awaitsRound: true }],
    ["its next round", { ...playing, awaitsRound: true }, { t: "round" }, ["video.play"], { awaitsRound: false }],
    ["a pause before it", { ...playing, awaitsRound: true }, { t: "pause", at: 0 }, ["video.pause", "pause 0"], { awaitsRound: false }],
    ["a press on Pause before it", { ...playing, awaitsRound: true }, { t: "pressHold" }, ["video.pause"], { awaitsRound: false, pressHold: true }],
    ["a seek before it", { ...playing, awaitsRound: true }, { t: "seek", to: 2 }, ["arm", "hls.seek 2", "seek 2"], { awaitsRound: false }],
    ["an early frame re-arms the end", { endLatch: { handled: true } }, { t: "frame", pts: 58.9 }, [], { endLatch: { handled: false } }],
    ["a landing frame resumes", seeking("in-flight", 30, true), { t: "frame", pts: 29.6 }, ["video.play"], { ...closed, ...playing }],
    ["a wait outlasts a short playlist", seeking("manifest-wait", 30), { t: "media", duration: 60, elementDuration: 30.4 }, []],
    ["a wait for the playlist ends", { ...growing, ...seeking("manifest-wait", 10) }, { t: "media", duration: 60 }, ["video.seekElement 10", "video.pause"], closed],
    ["a deadline without any duration", { ...seeking("ingest-wait", 30), media: { duration: 0, live: true } }, { t: "waitDeadline" }, ["video.seekElement 29.9", "ingestPending", "video.pause"]],
    ["a channel is sealed", channel, { t: "media", duration: 300, live: false, sealed: true }, ["vodTransition"], { mode: { pipe: "dam-mp-vod" } }],
    ["the upload completes", growing, { t: "media", duration: 60, sealed: true }, ["vodTransition"], { mode: { pipe: "dam-s3-vod" } }],
  ])("%s", check);
});

describe("echoes", () => {
  // biome-ignore format: one case per line
  test.each<Case>([
    ["moves a seek that waits for the manifest", seeking("manifest-wait", 5), echo({}, true), [], { ...playing, seek: { target: 30, resumeAfter: true } }],
    ["a jump", playing, echo({ action: "seek", elementTime: 29.65 }, true), ["arm", "hls.seek 30"]],
    ["a jump to where the element is", playing, echo({ action: "seek", elementTime: 29.75 }, true), ["video.correctDrift 30"]],
    ["inside the dead band", playing, echo({ elementTime: 29.9 }, true), []],
    ["late in a short loop whose next round has begun", { ...playing, media: { duration: 3, live: false } }, echo({ videoTime: 0.2, elementTime: 2.6, isLooping: true }, true), []],
    ["back from a hidden tab", playing, echo({ elementTime: 28.6, reason: "visibility" }, true), []],
    ["a pause always moves a playing element", playing, echo({ action: "pause", elementTime: 30, pauseFrame: {} }), ["video.pause", "video.seekElement 30"]],
    ["a pause leaves an element that is on its frame", {}, echo({ action: "pause", elementTime: 30.009, pauseFrame: { frameDuration: 0.04 } }), []],
    ["a play closes an open seek", seeking("in-flight", 29), echo({ action: "play", buffered: true }, true), ["hls.seek 29", "video.play"], closed],
    ["a rewound real-time file", { ...webrtc, ...playing }, echo({ action: "pause", videoTime: 0.03 }), ["video.pause", "video.seekElement 0.03"]],
  ])("%s", check);
});

describe("snapshots", () => {
  // biome-ignore format: one case per line
  test.each<Case>([
    ["waits for the playlist", {}, hydrate({ hlsReady: false }), ["hls.startLoad 30"], { seek: { kind: "manifest-wait" } }],
    ["shows a frame when paused", {}, hydrate({}), ["arm", "hls.seek 30", "forceDecode"]],
    ["resumes as the last player was", {}, hydrate({ action: "pause", lastWasPlaying: true, lastWasPlayingAt: 300 }), ["arm", "hls.seek 30"], playing],
    ["doesn't resume when the stream has acted since", {}, hydrate({ action: "pause", lastWasPlaying: true, lastWasPlayingAt: 150 }), ["arm", "hls.seek 30", "forceDecode"]],
  ])("%s", check);
});
