// @vitest-environment jsdom
import Hls, { type ErrorData, type LevelLoadedData } from "hls.js";
import { expect, test, vi } from "vitest";
import { type HlsGapInternals, reloadFilledGaps } from "./reloadFilledGaps";

/** A real instance, so that the test fails when an update of hls.js moves its private fields. */
function player() {
  const hls = new Hls();
  hls.removeAllListeners();
  reloadFilledGaps(hls, () => true);
  const { streamController } = hls as unknown as Required<HlsGapInternals>;
  const reportGap = (frag: object) =>
    hls.emit(Hls.Events.ERROR, Hls.Events.ERROR, { details: Hls.ErrorDetails.FRAG_GAP, frag } as ErrorData);
  return { hls, streamController, reportGap };
}

test("a gap that the playlist has filled is forgotten, and loading goes on", async () => {
  const { hls, streamController, reportGap } = player();
  const tracker = streamController.fragmentTracker;
  expect(tracker).toMatchObject({ fragments: {}, hasGaps: false });
  const tick = vi.spyOn(streamController, "tick").mockReturnValue();
  const fragments = {
    a: { body: { sn: 3 } },
    b: { body: { sn: 4, gap: true } },
    c: { body: { sn: 5, gap: true } },
  };
  Object.assign(tracker ?? {}, { fragments, hasGaps: true });
  const loadPlaylist = (...gaps: number[]) => {
    const details = {
      fragments: [3, 4, 5].map((sn) => ({ sn, gap: sn > 3, tagList: gaps.includes(sn) ? [["GAP"]] : [] })),
    };
    hls.emit(Hls.Events.LEVEL_LOADED, Hls.Events.LEVEL_LOADED, { details } as LevelLoadedData);
    return [Object.keys(fragments).join(), tracker?.hasGaps];
  };
  reportGap({ sn: 4 });
  expect([loadPlaylist(5), loadPlaylist()]).toEqual([
    ["a,c", true],
    ["a", false],
  ]);
  await vi.waitFor(() => expect(tick).toHaveBeenCalled());
});

test("a fragment is requested anyway at its tenth report in a row", () => {
  const { reportGap } = player();
  const frag = { sn: 4, gap: true };
  reportGap({ sn: 2 });
  for (let report = 0; report < 9; report++) reportGap(frag);
  expect(frag.gap).toBe(true);
  reportGap(frag);
  expect(frag.gap).toBe(false);
});
