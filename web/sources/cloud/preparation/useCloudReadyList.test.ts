import { expect, test } from "vitest";
import type { PreparedDamFile } from "../../../api/damApi";
import type { UploadQueueItem } from "../../../stores/uploadQueueState";
import { cloudReadyItems } from "./useCloudReadyList";

test("a file that doesn't say whether it is protected was prepared as its queue item says", () => {
  const file = { assetId: "a", name: "a.mp4", damType: "box" } as PreparedDamFile;
  const item = { source: "box", providerAssetId: "a", status: "completed", useDrm: false } as UploadQueueItem;
  const isProtected = (given: Partial<PreparedDamFile>) =>
    cloudReadyItems([{ ...file, ...given }], [item])[0]?.drmProtected;
  expect([isProtected({}), isProtected({ drmProtected: true })]).toEqual([false, true]);
});
