/** How seeks of a paused element are watched, and repeated when the browser loses them. */
export const PAUSE_SEEK_CONSTANTS = {
  /** Within this time after a seek, a frame near its target must be presented. */
  frameWaitMs: 300,
  /** Enough for the browser to take it as a new seek, too little to leave the frame. */
  reseekNudgeFrames: 0.05,
  playingOvershootSeconds: 1,
  ownReseekSeconds: 0.001,
  /** How long the browser may take a seek back. */
  revertWatchMs: 1500,
  revertCheckMs: 100,
  revertSlackSeconds: 0.5,
  maxCorrections: 2,
  /** Multiplied by the corrections made so far. */
  correctionSpacingMs: 300,
  ownCorrectionSeconds: 0.05,
} as const;
