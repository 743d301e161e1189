import { expect, test } from "vitest";
import { isDrmAsset, isDrmAssetRecord } from "./drmAssets";

test("recognises a protected file by its channel, any other by the presenter's choice", () => {
  expect(isDrmAsset("mp-drm-1")).toBe(true);
  expect(isDrmAsset(null, true)).toBe(false);
  expect(isDrmAssetRecord({ damType: "mediapackage", assetId: "mp-1", drmOn: true })).toBe(false);
  expect(isDrmAssetRecord({ damType: "mediamtx", assetId: "m", drmOn: true })).toBe(false);
  expect(isDrmAssetRecord({ damType: "box", assetId: "b", drmOn: true })).toBe(true);
});
