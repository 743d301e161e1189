// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { applyFeatureDefaults, persistDrmChoice } from "../../policy/securityState";
import { TURN_OFF_DRM_TEXT } from "../../policy/securityTexts";
import { setTestShare } from "../../publishing/whip/testShare";
import { workAtom } from "../../stores/activityState";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { cancelCapture, readyCaptureAtom, readyPipelineAtom } from "./presenting";

it.each([
  { isConnecting: false, isOtherLive: false, stops: 0 },
  { isConnecting: true, isOtherLive: false, stops: 1 },
  { isConnecting: true, isOtherLive: true, stops: 0 },
])("taking a capture back stops nothing else ($isConnecting, $isOtherLive)", (given) => {
  sharedStore.set(workAtom, given.isOtherLive ? [{ id: Symbol("switch"), phase: "switching" }] : []);
  const stopStreaming = vi.spyOn(streaming, "stopStreaming").mockClear().mockResolvedValue(undefined);
  setTestShare(given.isConnecting ? "starting" : "ready");
  expect(sharedStore.get(readyCaptureAtom)?.pipeline).toBe("screenshare");
  cancelCapture("screenshare");
  expect(stopStreaming).toHaveBeenCalledTimes(given.stops);
  expect(sharedStore.get(workAtom)).toEqual([]);
});

it("a 3D scene that waits for Start is no longer offered once DRM is on, and its row says why", () => {
  setTestShare();
  sharedStore.set(selectedSourceAtom, { type: "miris", mirisAssetUuid: "m" });
  applyFeatureDefaults(undefined);
  expect(sharedStore.get(readyPipelineAtom)).toBe("scene");
  persistDrmChoice(true);
  expect(sharedStore.get(readyPipelineAtom)).toBeUndefined();
  expect(sharedStore.get(readyCaptureAtom)?.row.disabledReason).toBe(TURN_OFF_DRM_TEXT);
});
