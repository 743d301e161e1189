/**
 * A figure that matters, measured beside the plain way to do the same in one run, so that it holds
 * on any machine. Without a limit it is only printed.
 */
export interface Figure {
  what: string;
  value: number;
  unit: string;
  atMost?: number;
  atLeast?: number;
  /** The measurements behind a ratio. */
  from?: string;
}

export interface Bench {
  /** It takes too long to be played with the others. */
  isOnlyByName?: true;
  /** A long bench yields its figures, so that each is printed as soon as it is known. */
  measure(): Promise<Figure[]> | AsyncIterable<Figure>;
}
