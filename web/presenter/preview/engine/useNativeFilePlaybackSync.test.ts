// @vitest-environment jsdom

import { expect, it, vi } from "vitest";
import type { DesktopApi } from "../../../../src/shared/desktopApi";
import { fileIdentity } from "../../../playback/publisher/fileIdentity";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { ConnectionStatus } from "../../../stores/vocabulary";
import { setSelectedSource, setStreamingStatus } from "../../../streaming/store/presentationSetters";
import { createNativeFilePlayer } from "./useNativeFilePlaybackSync";

it("does not carry on a pause of the former file on the next one", async () => {
  const calls: string[] = [];
  const pausePlayback = async () => {
    calls.push("pause");
    return { success: true };
  };
  const seekTo = async () => {
    calls.push("seek");
    setSelectedSource({ type: "file", filePath: "/b.mp4" });
    return { success: true };
  };
  // The engine misses the frame, which has the pause tried again.
  const getStatus = async () => ({ source: { video: { playback: { currentTime: 0, isPlaying: true } } } });
  const streaming = { pausePlayback, seekTo, getStatus };
  vi.stubGlobal("desktopAPI", { streaming } as unknown as DesktopApi);
  setStreamingStatus({ publishers: { janus: ConnectionStatus.Publishing } });
  setSelectedSource({ type: "file", filePath: "/a.mp4" });

  const player = createNativeFilePlayer(fileIdentity("/a.mp4"));
  const record = { state: "paused", anchorPos: 12, loop: false } as PlaybackRecord;
  await player.apply({ action: "pause", position: 12 }, record);
  expect(calls).toEqual(["pause", "seek"]);
});
