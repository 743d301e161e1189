import { STREAM_REFUSALS } from "../../stores/streamRefusals";

/** The service refuses to let this participant watch a room, or cannot. */
export class WatchStreamError extends Error {
  override readonly name = "WatchStreamError";

  constructor(
    message: string,
    readonly code?: string | null,
  ) {
    super(message);
  }
}

/** Asking again changes nothing. The page itself finds out what it can't decrypt. */
export const BLOCKING_WATCH_CODES: ReadonlySet<string> = new Set(
  Object.entries(STREAM_REFUSALS).flatMap(([code, row]) =>
    "blocks" in row && code !== "hardware_drm_unsupported" ? [code] : [],
  ),
);

export const isBlockingWatchError = (error: unknown): boolean =>
  error instanceof WatchStreamError && BLOCKING_WATCH_CODES.has(error.code ?? "");
