export type PcRole = "publisher" | "subscriber";

/**
 * The route through a network accelerator that gives all gateways one anycast address. Ports are forwarded
 * one to one, so candidates are kept or dropped whole, never rewritten.
 */
export interface IceFilterConfig {
  enabled: boolean;
  gaIp: string;
  role: PcRole;
}

export interface CandidatePartition {
  kept: string[];
  dropped: string[];
  /** No candidate was on the accelerator's address, so all were kept: a publisher never ends up with none. */
  fallback: boolean;
}

export interface FilteredSdp {
  sdp: string;
  totalDropped: number;
  fallback: boolean;
}

export interface TrickleDecision {
  keep: boolean;
  dropped: boolean;
  fallback: boolean;
}

export function createIceFilterConfig(
  role: PcRole,
  renderer?: { gaIp?: unknown; enabled?: unknown } | null,
): IceFilterConfig {
  const gaIp = typeof renderer?.gaIp === "string" ? renderer.gaIp.trim() : "";
  return { enabled: gaIp !== "" && renderer?.enabled === true, gaIp, role };
}

/** The connection address of "a=candidate:..." or of the bare trickled form; empty for anything else. */
export function parseIceCandidateAddress(candidateLine: unknown): string {
  if (typeof candidateLine !== "string") return "";
  const line = candidateLine.replace(/^a=/, "").trim();
  if (!line.startsWith("candidate:")) return "";
  const fields = line.split(/\s+/);
  return fields.length < 6 ? "" : (fields[4] ?? "");
}

export function partitionCandidates(
  candidateLines: readonly string[],
  cfg: IceFilterConfig,
): CandidatePartition {
  if (!cfg.enabled || candidateLines.length === 0) {
    return { kept: [...candidateLines], dropped: [], fallback: false };
  }
  const onAccelerator = candidateLines.filter((line) => parseIceCandidateAddress(line) === cfg.gaIp);
  const others = candidateLines.filter((line) => parseIceCandidateAddress(line) !== cfg.gaIp);
  if (cfg.role === "subscriber") return { kept: others, dropped: onAccelerator, fallback: false };
  if (onAccelerator.length === 0) return { kept: others, dropped: [], fallback: true };
  return { kept: onAccelerator, dropped: others, fallback: false };
}

/** Each run of candidate lines is judged on its own, so one media section can fall back alone. */
export function filterSdpCandidates(sdp: string, cfg: IceFilterConfig): FilteredSdp {
  if (!cfg.enabled || !sdp) return { sdp, totalDropped: 0, fallback: false };
  const output: string[] = [];
  let run: string[] = [];
  let totalDropped = 0;
  let fallback = false;
  const endRun = () => {
    const result = partitionCandidates(run, cfg);
    output.push(...result.kept);
    totalDropped += result.dropped.length;
    fallback ||= result.fallback;
    run = [];
  };
  for (const line of sdp.split(/\r?\n/)) {
    if (line.startsWith("a=candidate:")) {
      run.push(line);
      continue;
    }
    endRun();
    output.push(line);
  }
  endRun();
  return { sdp: output.join(sdp.includes("\r\n") ? "\r\n" : "\n"), totalDropped, fallback };
}

export function decideTrickleCandidate(candidateLine: string, cfg: IceFilterConfig): TrickleDecision {
  const { kept, fallback } = partitionCandidates([candidateLine], cfg);
  return { keep: kept.length > 0, dropped: kept.length === 0, fallback };
}
