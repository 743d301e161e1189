/*
 * Runs `changeOfCommand` on one playing record, varied per row, and checks which fields each
 * command changes. The function takes the time as an argument, so no fake clock is needed.
 */
import { expect, it } from "vitest";
import type { PlaybackRecord, PlaybackRecordCommand } from "../../../web/realtime/events/playback";
import { changeOfCommand } from "./recordRules";

const NOW = 103_000;
/** At 13 s of 20 when the command arrives. */
const PLAYING: PlaybackRecord = {
  v: 1,
  roomId: "7",
  epoch: 4,
  version: 2,
  assetId: "clip",
  kind: "file",
  pipe: "hls",
  state: "playing",
  anchorPos: 10,
  anchorServerMs: 100_000,
  rate: 1,
  loop: false,
  duration: 20,
  sealed: true,
  seekId: "old",
};
/**
 * The anchor expected after a change that moves the playhead: a position together with the time of
 * the command.
 */
const at = (anchorPos: number) => ({ anchorPos, anchorServerMs: NOW });
/**
 * Its `atServerMs` differs from `NOW`, so a repeated report that was wrongly stored again would
 * show.
 */
const progressive = { atServerMs: 1, assetPos: 8, localPos: 7.9, seekId: "old" };

// Each row gives a name, the fields that differ from `PLAYING`, the command, and the fields
// expected to change. In the loop row, 43 s have passed since position 10, which makes 53, or 13
// in the third round of 20 s.
it.each<
  [string, Partial<PlaybackRecord>, Omit<PlaybackRecordCommand, "v" | "roomId">, Partial<PlaybackRecord>]
>([
  ["play while playing changes nothing", {}, { action: "play" }, {}],
  [
    "play at the end starts over",
    { state: "paused", anchorPos: 20 },
    { action: "play" },
    { state: "playing", ...at(0) },
  ],
  [
    "play with a position is a seek",
    {},
    { action: "play", position: 3, seekId: "new" },
    { ...at(3), seekId: "new" },
  ],
  [
    "a pause stops on the pressed frame",
    {},
    { action: "pause", pauseAtFileTime: 12.5 },
    { state: "paused", ...at(12.5) },
  ],
  [
    "a pause without a frame stops where the room is",
    { anchorAuto: true },
    { action: "pause" },
    { state: "paused", ...at(13), anchorAuto: undefined },
  ],
  [
    "a seek stays inside the file",
    {},
    { action: "seek", position: 25, seekId: "new" },
    { ...at(20), seekId: "new" },
  ],
  [
    "a seek after the end is paused",
    { state: "ended" },
    { action: "seek", position: 2, seekId: "old" },
    { state: "paused", ...at(2) },
  ],
  [
    "a re-anchor keeps the seek id",
    {},
    { action: "seek", position: 11, reanchor: true },
    { ...at(11), anchorAuto: true },
  ],
  [
    "a re-anchor doesn't move a paused room",
    { state: "paused" },
    { action: "seek", position: 11, reanchor: true },
    {},
  ],
  [
    "the loop goes off inside the current round",
    { loop: true, anchorServerMs: 60_000 },
    { action: "loop", loop: false },
    { loop: false, ...at(13) },
  ],
  ["an ack leaves a known duration alone", {}, { action: "ack", duration: 21, reportedPos: 2 }, {}],
  [
    "a final duration doesn't move the anchor",
    {},
    { action: "ack", duration: 21, durationFinal: true },
    { duration: 21 },
  ],
  [
    "an ack ends a stall",
    { state: "stalled" },
    { action: "ack", reportedPos: 11 },
    { state: "playing", ...at(11), anchorAuto: true },
  ],
  [
    "a repeated progressive report changes nothing",
    { progressive },
    { action: "progressive", position: 8, localPos: 7.9, seekId: "old" },
    {},
  ],
])("%s", (_rule, from, command, changed) => {
  const record = { ...PLAYING, ...from };
  const change = changeOfCommand(record, { v: 1, roomId: "7", ...command }, NOW);
  // Comparing whole records also catches fields that should have stayed as they were. `toEqual`
  // treats an undefined field like an absent one, so an `anchorAuto` that was cleared matches a
  // record that never had it.
  expect({ ...record, ...change }).toEqual({ ...record, ...changed });
});
