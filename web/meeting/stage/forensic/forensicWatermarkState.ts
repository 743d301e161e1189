import type { SetStateAction } from "react";
import type { ForensicWatermark } from "../../../api/meetingApi";
import { atom, sharedStore } from "../../../stores/sharedStore";

export interface DecodedWatermark extends ForensicWatermark {
  bitmapContent: ImageBitmap;
}

interface ForensicWatermarkState {
  /** The image that the service has for this viewer. */
  streamWatermark: DecodedWatermark | null;
  isLoading: boolean;
  /** The image can't be had, and nothing may be shown without it. */
  isError: boolean;
  /** A stream needs the image, and none is held that is still good. */
  shouldGetWatermark: boolean;
  /** The held image's time is over. It serves until the next one is there. */
  shouldRefetch: boolean;
}

export const NO_FORENSIC_WATERMARK: ForensicWatermarkState = {
  streamWatermark: null,
  isLoading: false,
  isError: false,
  shouldGetWatermark: false,
  shouldRefetch: false,
};

/** For the stage's stream, while it has one. */
export const forensicWatermarkStateAtom = atom(NO_FORENSIC_WATERMARK);
export const streamWatermarkAtom = atom((get) => get(forensicWatermarkStateAtom).streamWatermark);
export const forensicWatermarkErrorAtom = atom((get) => get(forensicWatermarkStateAtom).isError);
export const shouldGetWatermarkAtom = atom((get) => get(forensicWatermarkStateAtom).shouldGetWatermark);
export const shouldRefetchWatermarkAtom = atom((get) => get(forensicWatermarkStateAtom).shouldRefetch);

export const RETRY_MS = 30_000;
/** Timers forget times above 24 days. */
export const LONGEST_WAIT_MS = 24 * 60 * 60 * 1000;

const expiryOf = ({ expiresAt }: Pick<ForensicWatermark, "expiresAt">) =>
  new Date(expiresAt ?? Number.NaN).getTime();

/** A time that is over already, as on a computer whose clock is ahead, must not have the page ask all the time. */
export function msUntilRefetch(expiresAt: ForensicWatermark["expiresAt"], now: number): number {
  const leftMs = expiryOf({ expiresAt }) - now;
  if (Number.isNaN(leftMs)) return LONGEST_WAIT_MS;
  return leftMs > 0 ? Math.min(leftMs, LONGEST_WAIT_MS) : RETRY_MS;
}

const change = (part: Partial<ForensicWatermarkState>) =>
  sharedStore.set(forensicWatermarkStateAtom, (held) => ({ ...held, ...part }));

const operations = {
  setForensicWatermark: (next: SetStateAction<ForensicWatermarkState>) =>
    sharedStore.set(forensicWatermarkStateAtom, next),
  setForensicWatermarkData: (streamWatermark: DecodedWatermark | null) => change({ streamWatermark }),
  handleWatermarkOnStreamStart() {
    const held = sharedStore.get(streamWatermarkAtom);
    change({ shouldGetWatermark: !held || expiryOf(held) < Date.now() });
  },
  setShouldRefetch: (shouldRefetch: boolean) => change({ shouldRefetch }),
  updateOnStartFetching: (isLoading = true) => change({ isLoading }),
  /** Returns the function that ends the wait for the held image's end. */
  scheduleRefetch(): () => void {
    const held = sharedStore.get(streamWatermarkAtom);
    if (!held) return () => {};
    const waitMs = msUntilRefetch(held.expiresAt, Date.now());
    const timer = setTimeout(() => change({ shouldRefetch: true }), waitMs);
    return () => clearTimeout(timer);
  },
  resetForensicWatermark: () => sharedStore.set(forensicWatermarkStateAtom, NO_FORENSIC_WATERMARK),
} as const;

export const useForensicWatermarkState = () => operations;
