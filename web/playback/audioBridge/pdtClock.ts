/** Maps wall-clock time to positions of the audio, through the program date-times of its playlist. */
export function createPdtClock() {
  let latest: { pdtMs: number; pts: number } | undefined;
  return {
    note(pdtMs: number, pts: number): void {
      if (Number.isFinite(pdtMs) && Number.isFinite(pts)) latest = { pdtMs, pts };
    },
    ptsAtWallMs(ms: number): number | null {
      return latest && Number.isFinite(ms) ? latest.pts + (ms - latest.pdtMs) / 1000 : null;
    },
  };
}

export type PdtClock = ReturnType<typeof createPdtClock>;

/** Safari tells when a stream that it plays itself began. */
interface DatedVideoElement extends HTMLVideoElement {
  getStartDate?(): Date;
}

/** Returns the clock that plays the audio of the moment which the video shows. */
export function pdtMediaClock(
  video: DatedVideoElement,
  clock: PdtClock,
  readPlayingDateMs: () => number | undefined,
): () => number | null {
  return () => {
    const playingMs = readPlayingDateMs();
    if (playingMs !== undefined && Number.isFinite(playingMs)) return clock.ptsAtWallMs(playingMs);
    const startMs = video.getStartDate?.().getTime() ?? Number.NaN;
    return clock.ptsAtWallMs(startMs + video.currentTime * 1000);
  };
}
