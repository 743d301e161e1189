// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { isScreensharePublishingAtom, screenshareCaptureAtom } from "../../publishing/whip/screenshareState";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { cancelCapture, readyCaptureAtom } from "./presenting";

it.each([
  { isConnecting: false, stops: 0 },
  { isConnecting: true, stops: 1 },
])("taking a capture back (on its way to the viewers: $isConnecting) stops $stops starts", (given) => {
  const stopStreaming = vi.spyOn(streaming, "stopStreaming").mockClear().mockResolvedValue(undefined);
  sharedStore.set(screenshareCaptureAtom, new MediaStreamStub() as unknown as MediaStream);
  sharedStore.set(isScreensharePublishingAtom, given.isConnecting);
  expect(sharedStore.get(readyCaptureAtom)?.pipeline).toBe("screenshare");
  cancelCapture("screenshare");
  expect(stopStreaming).toHaveBeenCalledTimes(given.stops);
});

class MediaStreamStub {
  getTracks = () => [];
  getVideoTracks = () => [];
}
