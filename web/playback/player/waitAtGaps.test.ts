// @vitest-environment jsdom
import Hls, { type ErrorData, type Fragment, type LevelDetails, type LevelLoadedData } from "hls.js";
import { expect, test, vi } from "vitest";
import { type HlsGapInternals, waitAtGaps, waitedAtGapUntil } from "./waitAtGaps";

/** With a real instance, so that the test fails when an update of hls.js moves its private fields. */
test("at a gap of a growing film, loading rests until the next playlist or seek, and the gap is forgotten", () => {
  const hls = new Hls();
  hls.removeAllListeners();
  const video = document.createElement("video");
  waitAtGaps(hls, video);
  const { streamController } = hls as unknown as HlsGapInternals;
  const forget = vi.spyOn(streamController?.fragmentTracker as never, "removeFragment");
  const frag = { sn: 4, gap: true, clearElementaryStreamInfo() {} } as unknown as Fragment;
  const meetGap = (cause: Partial<ErrorData> = { details: Hls.ErrorDetails.FRAG_GAP }) => {
    const error = { ...cause, frag } as ErrorData;
    hls.emit(Hls.Events.ERROR, Hls.Events.ERROR, error);
    return hls.bufferingEnabled;
  };
  expect(meetGap()).toBe(true);
  vi.spyOn(hls, "latestLevelDetails", "get").mockReturnValue({ live: true } as LevelDetails);
  const showsPicture = vi.spyOn(video, "readyState", "get").mockReturnValue(4);
  expect(meetGap()).toBe(false);
  expect(forget).toHaveBeenCalledWith(frag);
  hls.emit(Hls.Events.LEVEL_LOADED, Hls.Events.LEVEL_LOADED, {} as LevelLoadedData);
  expect([hls.bufferingEnabled, meetGap({ type: Hls.ErrorTypes.NETWORK_ERROR })]).toEqual([true, false]);
  expect(waitedAtGapUntil(video)).toBe(0);
  showsPicture.mockReturnValue(1);
  video.dispatchEvent(new Event("seeking"));
  expect([hls.bufferingEnabled, waitedAtGapUntil(video) > 0]).toEqual([true, true]);
});
