// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { endFilmAt, filmPosition, latestFilmAtom } from "../../../playback/publisher/presentedFilm";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { testRecord } from "../../../playback/sync/testing/records";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { heldRoomAtom } from "../../../stores/activityState";
import { selectedSourceAtom } from "../../../stores/selectedSource";
import { sharedStore } from "../../../stores/sharedStore";
import { isStoppedByHandAtom } from "../../../streaming/store/streamingState";
import { holdPreview } from "./previewTransport";
import { storedPositions } from "./storedPositions";

it.each([
  ["by Stop is rewound", true, 1, 0],
  ["because it was lost stands where the room did", false, 1, 72],
  ["after its date was forgotten, too", false, undefined, 72],
])("a film whose presentation has ended %s", (_end, isStopped, createdAt, position) => {
  const record = { v: 1, roomId: "1", epoch: 1, version: 1, kind: "file", state: "paused", anchorPos: 72 };
  getPlaybackRecordChannel().adopt("1", record as PlaybackRecord);
  const damFile = { assetId: "film", name: "film.mp4", damType: "box", createdAt: 1 } as const;
  sharedStore.set(heldRoomAtom, {
    roomId: "1",
    pipeline: "buffered",
    source: { type: "dam", damFile: { ...damFile, createdAt } },
  });
  window.dispatchEvent(new Event("pagehide"));
  sharedStore.set(isStoppedByHandAtom, isStopped);
  sharedStore.set(heldRoomAtom, null);
  const nextCut = { ...damFile, createdAt: 2 };
  expect(storedPositions.get(damFile)).toBe(position);
  // The panel's player has loaded nothing yet, or there is none as for a protected film.
  sharedStore.set(selectedSourceAtom, { type: "dam", damFile });
  expect(holdPreview(document.createElement("video"), 0.04).position).toBe(position);
  if (createdAt) expect(storedPositions.get(nextCut)).toBe(0);
});

it("a film that was lost in a sleep has ended where it was then", () => {
  const anchorServerMs = Date.now();
  sharedStore.set(
    latestFilmAtom,
    testRecord({ state: "playing", anchorPos: 72, anchorServerMs, duration: 900 }),
  );
  endFilmAt(anchorServerMs + 30_000);
  expect(filmPosition(sharedStore.get(latestFilmAtom))).toBeCloseTo(102, 0);
});

it("a film that was on air when its presenter's page closed stands there in the next page", async () => {
  vi.resetModules();
  const next = await import("./storedPositions");
  expect(next.storedPositions.get({ assetId: "film", name: "film.mp4", damType: "box" })).toBe(72);
});
