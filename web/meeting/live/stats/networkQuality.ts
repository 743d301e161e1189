import type { ViewerNetworkStats } from "./viewerNetworkStats";

export const NETWORK_QUALITY_THRESHOLDS = {
  packetLoss: { warning: 0.03, critical: 0.1 },
  rtt: { warning: 300, critical: 500 },
  jitter: { warning: 50, critical: 100 },
} as const;

const ISSUE_RTT_MS = 200;
const ISSUE_LOSS = 0.01;
/** Samples in a row that must agree before a change is announced. */
const STEADY_SAMPLES = 3;

export type QualityLevel = "good" | "warning" | "critical";
export type NetworkIssue = "rtt" | "loss";

export function qualityLevelOf(
  stats: Pick<ViewerNetworkStats, "packetLoss" | "rtt" | "jitter">,
): QualityLevel {
  const reaches = (level: "warning" | "critical") =>
    (["packetLoss", "rtt", "jitter"] as const).some(
      (name) => stats[name] >= NETWORK_QUALITY_THRESHOLDS[name][level],
    );
  return reaches("critical") ? "critical" : reaches("warning") ? "warning" : "good";
}

/** Returns the last value that held for three samples in a row. */
export function steadyValue<Value>(initial: Value, isSame: (a: Value, b: Value) => boolean = Object.is) {
  let settled = initial;
  let candidate = initial;
  let count = 0;
  return (sample: Value): Value => {
    count = isSame(sample, candidate) ? count + 1 : 1;
    candidate = sample;
    if (count >= STEADY_SAMPLES) settled = candidate;
    return settled;
  };
}

export function networkIssuesTracker() {
  const settle = steadyValue<NetworkIssue[]>([], (a, b) => a.join() === b.join());
  return ({ rtt, recentPacketLoss = 0 }: Pick<ViewerNetworkStats, "rtt" | "recentPacketLoss">) =>
    settle([
      ...(rtt > ISSUE_RTT_MS ? (["rtt"] as const) : []),
      ...(recentPacketLoss > ISSUE_LOSS ? (["loss"] as const) : []),
    ]);
}

export interface QualityNotice {
  title: string;
  message: string;
}

/** An improvement is not announced. */
export function qualityNotice(from: QualityLevel, to: QualityLevel): QualityNotice | undefined {
  if (to === "critical" && from !== "critical") {
    return { title: "Poor Network Quality", message: "Connection quality is very poor" };
  }
  if (to === "warning" && from === "good") {
    return { title: "Network Quality Degraded", message: "High packet loss or latency detected" };
  }
  return undefined;
}
