// @vitest-environment jsdom

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { DesktopApi, JanusConnectionLost } from "../../../src/shared/desktopApi";
import type { StreamingStatus } from "../../../src/shared/streamingStatus";
import { rememberLivePublish, takeLivePublish } from "../../analytics/mediaAnalytics";
import { heldRoomAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { forgetLostFilm, lostFilmPosition } from "../store/lostFilm";
import {
  forgetRoom,
  setPublisherRoomId,
  setSelectedSource,
  setStreamingStatus,
} from "../store/presentationSetters";
import { beginUserStop, setModeSwitchInProgress } from "../store/streamingGuards";
import { watermarkTextAtom } from "../store/streamingState";
import { streamingStoreActions } from "../store/streamingStoreActions";
import { followShell, type ShellSyncOptions } from "./followShell";

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["warn", "error", "info"] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  // Longer than any of the guards holds by itself.
  vi.advanceTimersByTime(30_000);
  vi.useRealTimers();
});

const nothing = () => {};
let isReplaced = false;
const replace = () => {
  isReplaced = true;
};
const options: ShellSyncOptions = {
  takeStatus: setStreamingStatus,
  whenLost: (act) => void (isReplaced || act()),
  loseSeat: () => false,
  endLostPublish: async () => {},
  renewConnection: nothing,
};

function fakeShell() {
  let lose: (lost: JanusConnectionLost) => void = nothing;
  let leave = nothing;
  let report: (delivery: unknown, status: StreamingStatus) => void = nothing;
  const unsubscribe = () => nothing;
  const ended: string[] = [];
  const bridge = {
    on: (_kind: string, listener: typeof report) => {
      report = listener;
    },
    removeListener: nothing,
    onJanusServerUnavailable: (listener: typeof leave) => {
      leave = listener;
      return nothing;
    },
    screen: { checkPermission: vi.fn(async () => true) },
    streaming: {
      getStatus: async () => null,
      checkBlockedProcesses: async () => null,
      getWatermark: async () => ({ success: true, watermark: "" }),
      stopJanusPublishing: () => ended.push("publish"),
      clearSource: () => ended.push("capture"),
      onBlockedProcessesChanged: unsubscribe,
      onJanusReconnected: unsubscribe,
      onJanusConnectionLost: (listener: typeof lose) => {
        lose = listener;
        return nothing;
      },
    },
  };
  return {
    bridge: bridge as unknown as DesktopApi,
    ended,
    lose: (lost: JanusConnectionLost) => lose(lost),
    leave: () => leave(),
    report: (status: StreamingStatus) => report({}, status),
  };
}

it.each<[reason: JanusConnectionLost["reason"], when: string, doing: () => void, ends: boolean]>([
  ["hangup", "out of the blue", nothing, true],
  ["reconnectFailed", "out of the blue", nothing, true],
  ["disconnected", "and the desktop app connects again", nothing, false],
  ["hangup", "while the presenter stops", beginUserStop, false],
  ["hangup", "while the source is switched", () => setModeSwitchInProgress(true), false],
  ["hangup", "as its room has ended for another presentation", replace, false],
])("the gateway is lost (%s) %s", (reason, _when, doing, ends) => {
  const shell = fakeShell();
  const endLostPublish = vi.fn(async () => {});
  const end = followShell(shell.bridge, { ...options, endLostPublish });
  doing();
  shell.lose({ reason, message: "gone" });
  expect(endLostPublish).toHaveBeenCalledTimes(ends ? 1 : 0);
  isReplaced = false;
  end();
});

it.each<[page: string, chosen: SelectedSource | null, ended: string[]]>([
  ["without a source ends what an earlier one left running", null, ["publish", "capture"]],
  ["that captures by itself, too", { type: "screenshare" }, ["publish", "capture"]],
  ["on which a file was chosen already keeps it", { type: "file", filePath: "/films/a.mp4" }, []],
])("a page %s", (_page, chosen, ended) => {
  setSelectedSource(chosen);
  const shell = fakeShell();
  followShell(shell.bridge, options)();
  expect(shell.ended).toEqual(ended);
  setSelectedSource(null);
});

it("keeps a text watermark that was typed before the shell's state is known", async () => {
  streamingStoreActions.setWatermark("Reel 3");
  const end = followShell(fakeShell().bridge, options);
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(watermarkTextAtom)).toBe("Reel 3");
  end();
  streamingStoreActions.setWatermark("");
});

it.each<[when: string, lost: string[], isNext: boolean, ends: number]>([
  ["while the gateway is there", [], false, 1],
  // Each failed attempt to connect again is told as well.
  ["while the gateway is gone, too", ["gone", "still gone"], false, 0],
  ["in the same room's next presentation, after a stop without the gateway", ["gone"], true, 1],
])("the media fail %s", (_when, lost, isNext, ends) => {
  const shell = fakeShell();
  const endLostPublish = vi.fn(async () => {});
  const renewConnection = vi.fn();
  const end = followShell(shell.bridge, { ...options, endLostPublish, renewConnection });
  setPublisherRoomId("1");
  for (const message of lost) shell.lose({ reason: "disconnected", message });
  expect(renewConnection).toHaveBeenCalledTimes(lost.length > 0 ? 1 : 0);
  if (isNext) {
    forgetRoom("1");
    setPublisherRoomId("1");
  }
  for (const janus of ["publishing", "error", "error"] as const) shell.report({ publishers: { janus } });
  expect(endLostPublish).toHaveBeenCalledTimes(ends);
  end();
});

it("ends a film where its gateway was lost, however long the desktop app has tried to connect again", () => {
  const shell = fakeShell();
  const restsAt: unknown[] = [];
  const endLostPublish = async () => restsAt.push(lostFilmPosition());
  const end = followShell(shell.bridge, { ...options, endLostPublish });
  onTestFinished(() => {
    end();
    forgetLostFilm();
  });
  setPublisherRoomId("1");
  for (const [reason, currentTime] of [
    ["disconnected", 72],
    ["disconnected", 110],
    ["reconnectFailed", 160],
  ] as const) {
    streamingStoreActions.setPlaybackState({ isPlaying: true, currentTime });
    shell.lose({ reason, message: "gone" });
  }
  expect(restsAt).toEqual([72]);
});

it("a gateway that was lost during a stop ends that publish's record, and not the next publish", () => {
  const shell = fakeShell();
  const endLostPublish = vi.fn(async () => {});
  const end = followShell(shell.bridge, { ...options, endLostPublish });
  rememberLivePublish("webrtc", { roomId: "1" });
  shell.leave();
  expect(takeLivePublish("webrtc")).toBeNull();
  expect(endLostPublish).not.toHaveBeenCalled();
  end();
});

it.each([
  ["Win32", "only while a window or a screen is presented", 1],
  ["MacIntel", "", 13],
])("asks for the screen permission again and again on %s %s", async (platform, _when, asked) => {
  vi.spyOn(navigator, "platform", "get").mockReturnValue(platform);
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "engine" });
  sharedStore.set(selectedSourceAtom, { type: "file", filePath: "/films/a.mov" });
  const { bridge } = fakeShell();
  const end = followShell(bridge, options);
  await vi.advanceTimersByTimeAsync(60_000);
  const { checkPermission } = bridge.screen;
  expect(checkPermission).toHaveBeenCalledTimes(asked);
  sharedStore.set(selectedSourceAtom, { type: "window", windowId: 7 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(checkPermission).toHaveBeenCalledTimes(asked + 12);
  sharedStore.set(selectedSourceAtom, null);
  sharedStore.set(heldRoomAtom, null);
  end();
});
