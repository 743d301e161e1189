export type LoadingDirection = "starting" | "stopping" | "switching";

export interface PresentButtonInput {
  isStreaming: boolean;
  /** What is under way. */
  phase: LoadingDirection | null;
  isOffline: boolean;
}

const LOADING_LABELS: Record<LoadingDirection, string> = {
  starting: "Starting...",
  stopping: "Stopping...",
  switching: "Switching...",
};

export function presentButtonLabel({ isStreaming, phase, isOffline }: PresentButtonInput): string {
  if (isOffline) return "Connecting...";
  if (phase) return LOADING_LABELS[phase];
  return isStreaming ? "Stop presenting" : "Start presenting";
}
