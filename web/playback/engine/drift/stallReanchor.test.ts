import { expect, test } from "vitest";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { testRecord } from "../../sync/testing/records";
import {
  decidePlayRestartReanchor,
  decideStallReanchor,
  recordAnchorOf,
  type StallFacts,
} from "./stallReanchor";

interface Case extends Partial<Omit<StallFacts, "record">> {
  record?: Partial<PlaybackRecord>;
  isOwn?: boolean;
  atEdge?: boolean;
  cause?: "seeking";
}

/** The record passes 20 s when the stall begins; `jumped` is one that was anchored there at that moment. */
const jumped = { anchorPos: 20, anchorServerMs: 10_000 };
const moved = { anchorPos: 21, anchorServerMs: 11_000, anchorAuto: true, seekId: "jump", sealed: false };

test.each<[string, Case, boolean]>([
  ["the player's own jump", { record: jumped, isOwn: true }, true],
  ["its own jump that takes long to load", { record: jumped, isOwn: true, resumedAt: 3100 }, false],
  [
    "such a jump when nobody else watches",
    { record: jumped, isOwn: true, resumedAt: 30_000, isOnlyViewer: true },
    true,
  ],
  [
    "its own jump to what had to be uploaded first",
    { record: jumped, isOwn: true, missingUntil: 28_000, resumedAt: 30_000 },
    true,
  ],
  [
    "such a jump that others have seen since",
    { record: jumped, isOwn: true, atEdge: true, missingUntil: 20_000, resumedAt: 30_000 },
    false,
  ],
  [
    "its own jump whose anchor the growing upload has moved",
    { record: moved, ownAnchor: { epoch: 3, ...jumped, seekId: "jump" } },
    true,
  ],
  [
    "such a jump of somebody else, at the presenter",
    { record: moved, isPublisher: true, cause: "seeking" },
    false,
  ],
  ["somebody else's jump, even at the presenter", { record: jumped, isPublisher: true, atEdge: true }, false],
  ["a short stall", { record: jumped, isOwn: true, resumedAt: 300 }, false],
  ["a stall that lost nothing", { record: jumped, isOwn: true, actualPos: 21.8 }, false],
  ["a second stall within a second", { record: jumped, isOwn: true, lastReanchor: { at: 1001 } }, false],
  ["a stall right after its own re-anchor", { record: moved, isOwn: true }, false],
  ["a stall long after its own command", { isOwn: true }, false],
  ["a stall at the edge, long after its own command", { isOwn: true, atEdge: true }, true],
  ["a viewer at the edge", { atEdge: true }, false],
  ["the presenter of a complete file", { isPublisher: true }, false],
  ["the presenter of a growing file", { isPublisher: true, record: { sealed: false } }, true],
  [
    "the presenter after a loop wrap",
    { isPublisher: true, record: { loop: true, anchorPos: 30, duration: 40 }, actualPos: 0 },
    true,
  ],
])("%s", (_name, { record: fields, isOwn, atEdge = false, cause, ...facts }, reanchors) => {
  const record = testRecord({ state: "playing", ...fields });
  const position = decideStallReanchor({
    record,
    stall: { startedAt: 0, startedServerMs: 10_000, atEdge, cause },
    resumedAt: 2000,
    missingUntil: 0,
    serverNowMs: 12_000,
    actualPos: 20,
    intentPlay: true,
    elementPaused: false,
    ownAnchor: isOwn ? recordAnchorOf(record) : { epoch: 3, anchorServerMs: 1, anchorPos: 1 },
    isPublisher: false,
    isOnlyViewer: false,
    lastReanchor: null,
    ...facts,
  });
  expect(position).toBe(reanchors ? (facts.actualPos ?? 20) : null);
});

test.each([
  [400, 10.5],
  [800, 10.6],
  [-1, null],
])("a late start whose play took %d ms to arrive is re-anchored at %s", (anchorServerMs, position) => {
  const record = testRecord({ state: "playing", anchorServerMs });
  const play = { startedAt: 0, startedServerMs: 0 };
  const facts = { record, play, serverNowMs: 2000, actualPos: 10.1, ownAnchor: recordAnchorOf(record) };
  expect(decidePlayRestartReanchor(facts)).toBe(position);
});
