import { afterEach, expect, it } from "vitest";
import { applySecurityDefaults } from "../policy/securityState";
import { localFileRecordsAtom } from "../stores/localFiles";
import { type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { DamType } from "../stores/vocabulary";
import { selectionObstacleAtom } from "./protectionBlock";

const UNPROTECTED = {
  drmEnforced: false,
  drmDefaultOn: false,
  drmCapable: true,
  forensicEnforced: false,
  forensicDefaultOn: false,
  forensicEntitled: true,
};

const stored = (damType: DamType, drmProtected?: boolean, assetId = "a"): SelectedSource => ({
  type: "dam",
  damFile: { assetId, name: "a.mp4", damType, drmProtected },
});

afterEach(() => {
  sharedStore.set(selectedSourceAtom, null);
  applySecurityDefaults(UNPROTECTED, true);
});

it.each<[source: SelectedSource, underDrm: string | undefined, underMarks: string | undefined]>([
  [{ type: "window", windowId: 7 }, "Turn off DRM", undefined],
  [{ type: "premiere" }, "Turn off DRM", undefined],
  [{ type: "miris", mirisAssetUuid: "m" }, "Turn off DRM", "Turn off forensic"],
  [{ type: "screenshare" }, undefined, undefined],
  [stored(DamType.LOCAL), undefined, "Turn off forensic"],
  [stored(DamType.LOCAL, false), "Uploaded without DRM", "Turn off forensic"],
  [stored(DamType.BOX, false), "Prepared without DRM", "Turn off forensic"],
  [stored(DamType.MEDIAPACKAGE, false), "Turn off DRM", "Turn off forensic"],
  [stored(DamType.MEDIAPACKAGE, true, "mp-drm-1"), undefined, "Turn off forensic"],
])("%o can't be presented with the protection that is on, and says why", (source, underDrm, underMarks) => {
  sharedStore.set(selectedSourceAtom, source);
  applySecurityDefaults(UNPROTECTED, true);
  expect(sharedStore.get(selectionObstacleAtom)).toBeUndefined();
  for (const [defaults, reason] of [
    [{ drmDefaultOn: true }, underDrm],
    [{ forensicDefaultOn: true }, underMarks],
  ] as const) {
    applySecurityDefaults({ ...UNPROTECTED, ...defaults }, true);
    if (reason) expect(sharedStore.get(selectionObstacleAtom)).toContain(reason);
    else expect(sharedStore.get(selectionObstacleAtom)).toBeUndefined();
  }
});

it.each([
  ["again", {}, "Preparing: 5%"],
  ["for a channel", { useMediaPackage: true }, undefined],
  ["in vain", { status: "failed" }, undefined],
])("says that the selected cloud film is prepared %s", (_how, change, reason) => {
  sharedStore.set(selectedSourceAtom, stored(DamType.BOX));
  const next = { id: "a", status: "uploading", progress: 5, ...change };
  sharedStore.set(uploadQueueAtom, [next as UploadQueueItem]);
  expect(sharedStore.get(selectionObstacleAtom)).toBe(reason);
  sharedStore.set(uploadQueueAtom, []);
});

it("closes the start to a film that was selected before it was uploaded without DRM", () => {
  applySecurityDefaults({ ...UNPROTECTED, drmDefaultOn: true }, true);
  sharedStore.set(selectedSourceAtom, stored(DamType.LOCAL));
  const upload = { id: "a", useDrm: false } as UploadQueueItem;
  sharedStore.set(uploadQueueAtom, [upload]);
  expect(sharedStore.get(selectionObstacleAtom)).toContain("Uploaded without DRM");
  const listed = { s3Key: "films/a.mp4", name: "a.mp4", uploadedAt: 1, isPrepared: true };
  sharedStore.set(localFileRecordsAtom, [{ ...listed, drmProtected: false }]);
  sharedStore.set(uploadQueueAtom, []);
  expect(sharedStore.get(selectionObstacleAtom)).toContain("Uploaded without DRM");
  sharedStore.set(localFileRecordsAtom, []);
});
