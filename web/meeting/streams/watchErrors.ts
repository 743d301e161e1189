import { streamRefusalOf } from "../../stores/streamRefusals";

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

export const isBlockingWatchError = (error: unknown): boolean =>
  error instanceof WatchStreamError && streamRefusalOf(error.code)?.blocks !== undefined;
