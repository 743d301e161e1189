import { ConnectionStatus } from "../stores/vocabulary";

export type LoadingDirection = "starting" | "stopping" | "switching";

export interface PresentButtonInput {
  janusState: ConnectionStatus;
  isStreaming: boolean;
  isLoading: boolean;
  loadingDirection?: LoadingDirection | null;
  isOffline: boolean;
}

const LOADING_LABELS: Record<LoadingDirection, string> = {
  starting: "Starting...",
  stopping: "Stopping...",
  switching: "Switching...",
};

export function presentButtonPhase({
  janusState,
  isStreaming,
  isLoading,
  loadingDirection,
  isOffline,
}: PresentButtonInput) {
  const live = janusState === ConnectionStatus.Publishing || isStreaming;
  const connecting = janusState === ConnectionStatus.Connecting || janusState === ConnectionStatus.Connected;
  const stopping =
    !isOffline &&
    isLoading &&
    (loadingDirection === "stopping" || (!loadingDirection && (live || connecting)));
  const starting =
    isOffline || (isLoading && (loadingDirection === "starting" || loadingDirection === "switching"));
  return { live, connecting, stopping, starting };
}

/** `held`: the stop ended too soon for its label to be read. */
export function presentButtonLabel(input: PresentButtonInput, held: boolean): string {
  const { live, connecting } = presentButtonPhase(input);
  if (input.isOffline) return "Connecting...";
  if (held) return LOADING_LABELS.stopping;
  if (input.isLoading) {
    return LOADING_LABELS[input.loadingDirection ?? (live || connecting ? "stopping" : "starting")];
  }
  if (connecting) return LOADING_LABELS.starting;
  return live ? "Stop presenting" : "Start presenting";
}
