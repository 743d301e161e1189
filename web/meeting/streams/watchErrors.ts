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

/** Asking again would change nothing. */
export const BLOCKING_WATCH_CODES: ReadonlySet<string> = new Set([
  "drm_check_failed",
  "guest_access_disabled",
  "forensic_guest_blocked",
  "forensic_unavailable",
]);

export const isBlockingWatchError = (error: unknown): boolean =>
  error instanceof WatchStreamError && BLOCKING_WATCH_CODES.has(error.code ?? "");
