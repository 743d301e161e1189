// @vitest-environment jsdom
import { expect, it } from "vitest";
import { latestFilmAtom } from "../../playback/publisher/presentedFilm";
import { testRecord } from "../../playback/sync/testing/records";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";
import { localUploadItem } from "./localUploadItem";

const FILM: UploadQueueItem = {
  id: "film",
  fileName: "film.mov",
  source: DamType.LOCAL,
  status: "processing",
  progress: 0,
  error: null,
  addedAt: 0,
  file: new File([], "film.mov"),
  duration: 3_600,
};

it.each<[when: string, facts: Partial<UploadQueueItem>, position: number, says: string]>([
  // 24 min are missing, which takes 48.
  ["they have just begun", { progress: 60, pace: 0.5 }, 0, "Ready"],
  ["they will reach what is missing", { progress: 60, pace: 0.5 }, 1_200, "Viewers wait for the upload"],
  ["they have jumped ahead of a quick upload", { progress: 20, pace: 2 }, 3_000, "Ready"],
])("tells the presenter whether viewers wait: %s", (_when, facts, anchorPos, says) => {
  const item = { ...FILM, ...facts };
  const damFile = { assetId: "film", name: "film.mov", damType: DamType.LOCAL };
  sharedStore.set(uploadQueueAtom, [item]);
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "buffered", source: { type: "dam", damFile } });
  sharedStore.set(latestFilmAtom, testRecord({ roomId: "5", anchorPos, duration: 3_600 }));
  expect(localUploadItem(sharedStore.get, item).facts?.[0]).toBe(says);

  sharedStore.set(heldRoomAtom, null);
  expect(localUploadItem(sharedStore.get, item).facts?.[0]).toBe("Ready");
});
