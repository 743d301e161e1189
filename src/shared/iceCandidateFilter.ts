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

interface CandidateChoice {
  kept: string[];
  /** No candidate was on the accelerator's address, so all were kept: a publisher never ends up with none. */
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

function chooseCandidates(lines: string[], cfg: IceFilterConfig): CandidateChoice {
  if (!cfg.enabled) return { kept: lines, fallback: false };
  const isOnAccelerator = (line: string) => parseIceCandidateAddress(line) === cfg.gaIp;
  if (cfg.role === "subscriber")
    return { kept: lines.filter((line) => !isOnAccelerator(line)), fallback: false };
  const onAccelerator = lines.filter(isOnAccelerator);
  const fallback = lines.length > 0 && onAccelerator.length === 0;
  return { kept: fallback ? lines : onAccelerator, fallback };
}

/** Each run of candidate lines is judged on its own, so one media section can fall back alone. */
export function filterSdpCandidates(sdp: string, cfg: IceFilterConfig) {
  if (!cfg.enabled || !sdp) return { sdp, totalDropped: 0, fallback: false };
  const output: string[] = [];
  let run: string[] = [];
  let totalDropped = 0;
  let fallback = false;
  const endRun = () => {
    const choice = chooseCandidates(run, cfg);
    output.push(...choice.kept);
    totalDropped += run.length - choice.kept.length;
    fallback ||= choice.fallback;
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

export function decideTrickleCandidate(candidateLine: string, cfg: IceFilterConfig) {
  const { kept, fallback } = chooseCandidates([candidateLine], cfg);
  return { keep: kept.length > 0, fallback };
}
