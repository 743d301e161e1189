import { afterEach, expect, it } from "vitest";
import { type PipelineState, pipelineStatesAtom } from "./presentation";
import { atom, sharedStore } from "./sharedStore";
import { currentChannelAtom, type MediaPackageItem, mediaPackageQueueAtom } from "./uploadQueueState";

const film = (
  id: string,
  status: MediaPackageItem["status"],
  done: number,
  pressedAt?: number,
): MediaPackageItem => ({
  ...{ id, name: id, status, pressedAt },
  progress: {
    pipelinePhase: "buffering",
    convertProgress: { kind: "transmuxing", done: 0, total: 0 },
    pushed: { done, total: 10 },
  },
});

afterEach(() => sharedStore.set(pipelineStatesAtom, new Map()));

it.each([
  ["the one nearest to its end, though the other was pressed", false, 1, "b"],
  ["the pressed one beside a live picture", true, 1, "a"],
  ["the one nearest to its end if nobody has pressed either", true, undefined, "b"],
] as const)(
  "of two films that have begun, a pressed third one waits for %s",
  (_rule, isLive, pressedAt, id) => {
    if (isLive) sharedStore.set(pipelineStatesAtom, new Map([["engine", atom<PipelineState>("live")]]));
    sharedStore.set(mediaPackageQueueAtom, [
      film("a", "ingesting", 1, pressedAt),
      film("b", "ingesting", 9),
      film("c", "queued", 0, 2),
    ]);
    expect(sharedStore.get(currentChannelAtom)).toBe(id);
  },
);
