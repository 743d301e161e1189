import type { LoadingDirection } from "../../ui/presentButtonState";

export interface PipePhase {
  pipe: string;
  phase: LoadingDirection | null;
}

/** What the present button says when several pipes are busy: one that stops while another starts is a switch. */
export function combinePipePhases(entries: readonly PipePhase[]): LoadingDirection | null {
  const pipesIn = (wanted: LoadingDirection) =>
    entries.flatMap(({ pipe, phase }) => (phase === wanted ? [pipe] : []));
  const starting = pipesIn("starting");
  const stopping = pipesIn("stopping").filter((pipe) => !starting.includes(pipe));
  if (pipesIn("switching").length > 0 || (starting.length > 0 && stopping.length > 0)) return "switching";
  if (starting.length > 0) return "starting";
  return stopping.length > 0 ? "stopping" : null;
}
