// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import { screenshareCaptureAtom, shareLifecycleAtom } from "../../publishing/whip/screenshareState";
import { sharedStore } from "../../stores/sharedStore";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { toast } from "../../ui/toast";
import "./pickScreenshare";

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
