// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { streamingStatusAtom } from "../../stores/activityState";
import type { PipelineName, SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { setPublisherRoomId } from "../store/presentationSetters";
import { playbackStateAtom } from "../store/streamingState";
import { streaming } from "../streaming";
import { recoverFromOutage, stopForOutage } from "./consoleLifetime";

it.each<[what: string, source: SelectedSource | undefined, pipeline: PipelineName]>([
  ["3D scene", { type: "miris", mirisAssetUuid: "cube" }, "scene"],
  ["buffered screenshare", undefined, "screenshare"],
])("a %s outlasts a change of network", async (_what, source, pipeline) => {
  const stop = vi.spyOn(streaming, "stopStreaming").mockResolvedValue();
  setPublisherRoomId("1", source, pipeline);
  const settled = stopForOutage();
  recoverFromOutage();
  await settled;
  expect(stop).not.toHaveBeenCalled();
});

it("a real-time film rests where viewers lost it, not where the engine was when the outage ended it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.restoreAllMocks();
  const seekTo = vi.fn();
  const succeed = async () => ({ success: true });
  vi.stubGlobal("desktopAPI", {
    streaming: { stopJanusPublishing: succeed, pausePlayback: succeed, seekTo },
  });
  setPublisherRoomId("1", { type: "file", filePath: "/film.mp4" }, "engine");
  sharedStore.set(streamingStatusAtom, { source: { video: { type: "file" } } });
  sharedStore.set(playbackStateAtom, { isPlaying: true, currentTime: 72 });
  const settled = stopForOutage();
  sharedStore.set(playbackStateAtom, { isPlaying: true, currentTime: 87 });
  await vi.advanceTimersByTimeAsync(15_000);
  await settled;
  expect(seekTo).toHaveBeenCalledWith(72);
});
