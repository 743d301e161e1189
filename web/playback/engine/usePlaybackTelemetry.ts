import { useEffect } from "react";
import { type PlaybackTelemetrySource, runPlaybackTelemetry } from "./playbackTelemetry";

/** `source` must keep its identity between renders. Null while the room's record is not watched. */
export function usePlaybackTelemetry(source: PlaybackTelemetrySource | null): void {
  useEffect(() => (source ? runPlaybackTelemetry(source) : undefined), [source]);
}
