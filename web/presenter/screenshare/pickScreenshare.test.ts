// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { isScreenshareStoppingAtom } from "../../publishing/whip/screenshareState";
import { screenshareRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { pickScreenshare } from "./pickScreenshare";

it.each([
  { share: "is live", outcome: "goes live at once", isStopping: false, starts: 1 },
  { share: "is being stopped", outcome: "waits for Start", isStopping: true, starts: 0 },
])("what is picked while a share $share $outcome", async ({ isStopping, starts }) => {
  vi.spyOn(screensharePublisher, "prepare").mockImplementation(async (onPicked) => {
    onPicked?.();
    return {} as MediaStream;
  });
  vi.spyOn(streaming, "selectSource").mockResolvedValue({ success: true });
  const startStreaming = vi.spyOn(streaming, "startStreaming").mockReset().mockResolvedValue();
  sharedStore.set(screenshareRoomIdAtom, "7");
  sharedStore.set(isScreenshareStoppingAtom, isStopping);
  await pickScreenshare();
  expect(startStreaming).toHaveBeenCalledTimes(starts);
});
