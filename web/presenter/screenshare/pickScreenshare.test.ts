// @vitest-environment jsdom

import { expect, it, onTestFinished, vi } from "vitest";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { setTestShare } from "../../publishing/whip/testShare";
import { shareAudioAtom } from "../../stores/consoleState";
import { sharedStore } from "../../stores/sharedStore";
import { setSelectedSource } from "../../streaming/store/presentationSetters";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";
import { bufferedScreenshareLabelAtom, pickScreenshare } from "./pickScreenshare";

it.each([
  { source: "window", windowTitle: "Reel 3", isLive: true, notice: ["window was closed"] },
  { source: "screen", windowTitle: undefined, isLive: true, notice: ["screen was disconnected"] },
  { source: "window that waits for Start", windowTitle: "Reel 3", isLive: false, notice: [] },
])("a $source that goes away is missed with $notice", ({ windowTitle, isLive, notice }) => {
  const warning = vi.spyOn(toast, "warning").mockReset();
  const track = new EventTarget();
  setTestShare(isLive ? "live" : "ready", { getVideoTracks: () => [track] });
  setSelectedSource({ type: "screenshare", windowTitle });
  track.dispatchEvent(new Event("ended"));
  expect(warning.mock.calls.map(([, body]) => body)).toEqual(
    notice.map((text) => expect.stringContaining(text)),
  );
});

it.each([
  ["remembers that the computer's sound was left out", true, false],
  ["shows what viewers still hear of the former source, after a refusal", false, true],
])("%s", async (_rule, success, isShared) => {
  onTestFinished(() => sharedStore.set(shareAudioAtom, true));
  vi.spyOn(screensharePublisher, "prepare").mockImplementation(async () => {
    sharedStore.set(bufferedScreenshareLabelAtom, {
      name: "Screen",
      appIcon: null,
      isScreen: true,
      isAudioShared: false,
    });
    return {} as MediaStream;
  });
  vi.spyOn(streaming, "selectSource").mockResolvedValue({ success });
  await pickScreenshare();
  expect(sharedStore.get(shareAudioAtom)).toBe(isShared);
});
