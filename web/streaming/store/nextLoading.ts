import type { StreamingLoading } from "../../stores/activityState";
import { ConnectionStatus } from "../../stores/vocabulary";

export interface LoadingGuards {
  modeSwitch: boolean;
  reset: boolean;
}

export const IDLE: StreamingLoading = { isLoading: false, direction: null };

const STARTED: readonly ConnectionStatus[] = [ConnectionStatus.Publishing, ConnectionStatus.Error];
const STOPPED: readonly ConnectionStatus[] = [ConnectionStatus.Disconnected, ConnectionStatus.Uninitialized];

/** Whether the gateway publisher's state ends the pending start, stop or switch. */
export function nextLoading(
  current: StreamingLoading,
  janus: ConnectionStatus | undefined,
  guards: LoadingGuards,
): StreamingLoading {
  if (!janus || !current.isLoading) return current;
  switch (current.direction) {
    case null:
      return current;
    case "starting":
      return STARTED.includes(janus) ? IDLE : current;
    case "switching":
      return !guards.modeSwitch && STARTED.includes(janus) ? IDLE : current;
    case "stopping":
      return !guards.reset && STOPPED.includes(janus) ? IDLE : current;
  }
}
