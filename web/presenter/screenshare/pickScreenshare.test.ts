// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { screenshareCaptureAtom, shareLifecycleAtom } from "../../publishing/whip/screenshareState";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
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
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  sharedStore.set(shareLifecycleAtom, isStopping ? { status: "stopping", isSeen: true } : { status: "live" });
  await pickScreenshare();
  expect(startStreaming).toHaveBeenCalledTimes(starts);
});

it.each([
  { source: "window", windowTitle: "Reel 3", isLive: true, notice: ["window was closed"] },
  { source: "screen", windowTitle: undefined, isLive: true, notice: ["screen was disconnected"] },
  { source: "window that waits for Start", windowTitle: "Reel 3", isLive: false, notice: [] },
])("a $source that goes away is missed with $notice", ({ windowTitle, isLive, notice }) => {
  const warning = vi.spyOn(toast, "warning").mockReset();
  const track = new EventTarget();
  sharedStore.set(screenshareCaptureAtom, { getVideoTracks: () => [track] } as unknown as MediaStream);
  setSelectedSource({ type: "screenshare", windowTitle });
  sharedStore.set(shareLifecycleAtom, { status: isLive ? "live" : "idle" });
  track.dispatchEvent(new Event("ended"));
  expect(warning.mock.calls.map(([, body]) => body)).toEqual(
    notice.map((text) => expect.stringContaining(text)),
  );
});
