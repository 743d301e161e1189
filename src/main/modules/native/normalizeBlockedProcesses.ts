import type { BlockedProcessState } from "../../../shared/desktopApi";

/** Whatever the engine reports about processes that forbid capture, in one shape. */
export function normalizeBlockedProcesses(report: unknown): BlockedProcessState {
  const record = typeof report === "object" && report !== null ? (report as Record<string, unknown>) : {};
  return {
    hasBlockedProcess: Boolean(record.hasBlockedProcess),
    matches: Array.isArray(record.matches) ? record.matches : [],
  };
}
