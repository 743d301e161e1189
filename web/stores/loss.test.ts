// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { heldRoomAtom } from "./activityState";
import { desktopBusyReasonAtom, desktopLossAtom, lossAtom, lossOf, lossText } from "./loss";
import { type PipelineState, pipelineStatesAtom } from "./presentation";
import type { PipelineName, SelectedSource } from "./selectedSource";
import { atom, sharedStore } from "./sharedStore";
import {
  type MediaPackageItem,
  mediaPackageQueueAtom,
  resumableUploadsAtom,
  type UploadQueueItem,
  uploadQueueAtom,
} from "./uploadQueueState";
import { DamType } from "./vocabulary";

const cloudFilm: SelectedSource = {
  type: "dam",
  damFile: { assetId: "a", name: "reel.mp4", damType: DamType.FRAMEIO },
};
const hold = (isElsewhere: boolean) =>
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "buffered", source: cloudFilm, isElsewhere });
const sendBy = (name: PipelineName, state: PipelineState) =>
  sharedStore.set(pipelineStatesAtom, new Map([[name, atom(state)]]));
const upload = (item: Partial<UploadQueueItem>) =>
  sharedStore.set(uploadQueueAtom, [
    { id: "u", source: DamType.LOCAL, progress: 61.6, ...item } as UploadQueueItem,
  ]);

beforeEach(() => {
  sharedStore.set(heldRoomAtom, null);
  sharedStore.set(pipelineStatesAtom, new Map());
  sharedStore.set(uploadQueueAtom, []);
  sharedStore.set(mediaPackageQueueAtom, []);
});

test.each<[what: string, happens: () => void, busy: ReturnType<typeof busyReason>]>([
  ["a film that this page presents", () => hold(false), "presenting"],
  ["a film that another page presents", () => hold(true), null],
  ["a capture that waits for Start", () => sendBy("browser", "ready"), null],
  ["a capture that is being started", () => sendBy("browser", "starting"), "presenting"],
  ["a screen that another window of a browser shares", () => sendBy("detached", "live"), null],
  ["a running upload", () => upload({ status: "uploading" }), "uploading"],
  ["an upload that can be played already", () => upload({ status: "processing" }), "uploading"],
  ["an upload whose drive is away", () => upload({ status: "processing", waitsFor: "file" }), null],
  ["a film for real time", () => upload({ status: "queued", uploadDeferred: true }), null],
  ["a cloud film in preparation", () => upload({ status: "processing", source: DamType.FRAMEIO }), null],
  [
    "a film on its way into a channel",
    () => sharedStore.set(mediaPackageQueueAtom, [{ id: "m", name: "reel.mp4", status: "ingesting" }]),
    "uploading",
  ],
  [
    "a channel that is ready",
    () => sharedStore.set(mediaPackageQueueAtom, [{ id: "m", status: "ready" } as MediaPackageItem]),
    null,
  ],
])("what ends with the page: %s", (_what, happen, busy) => {
  happen();
  expect(busyReason()).toBe(busy);
});

const busyReason = () => sharedStore.get(desktopBusyReasonAtom);

test("what ends with some sources is counted wherever they are presented from, and nothing else", () => {
  hold(true);
  upload({ status: "uploading" });
  const ofProvider = (damType: DamType) => (source: SelectedSource) => source.damFile?.damType === damType;
  expect(lossOf(sharedStore.get, ofProvider(DamType.FRAMEIO))).toEqual({ isPresenting: true, uploads: [] });
  expect(lossOf(sharedStore.get, ofProvider(DamType.LOCAL))).toEqual({ isPresenting: false, uploads: [62] });
  expect(lossOf(sharedStore.get, ofProvider(DamType.BOX))).toBeNull();
});

test("says what is lost", () => {
  hold(false);
  upload({ status: "uploading" });
  const loss = sharedStore.get(lossAtom);
  expect(loss && lossText(loss)).toBe("This ends your presentation. This cancels an upload that is at 62%.");
});

test("asks before a reload of the desktop app only about what doesn't go on after it", () => {
  upload({ status: "processing" });
  const reloadText = () => sharedStore.get(desktopLossAtom)?.reloadText;
  expect(reloadText(), "without a record of it").toBe("This cancels an upload that is at 62%.");
  sharedStore.set(resumableUploadsAtom, new Set(["u"]));
  expect(reloadText()).toBeNull();
  hold(false);
  expect(reloadText()).toBeNull();
  sharedStore.set(mediaPackageQueueAtom, [{ id: "m", name: "reel.mp4", status: "queued" }]);
  expect(reloadText()).toBe("This cancels an upload that is at 0%.");
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "engine", source: { type: "window" } });
  expect(reloadText()).toBe("This ends your presentation. This cancels an upload that is at 0%.");
});
