import { errorText } from "../core/errorText";
import { createLogger } from "../core/logging";
import type { NativeEngine } from "../native/nativeEngine";

const log = createLogger("PublishTelemetry");

/** The statistics of the publisher's connection; null without one. */
export async function readPublisherStats(
  engine: NativeEngine | null,
): Promise<Record<string, unknown>[] | null> {
  try {
    const report = await engine?.getPublisherStatsReport?.();
    return report ? JSON.parse(report) : null;
  } catch (error) {
    log.debug("getPublisherStatsReport failed:", errorText(error));
    return null;
  }
}

/** Grows while the publisher's media arrives there, as the gateway reports on it. Undefined without statistics. */
export async function bytesFromGateway(engine: NativeEngine): Promise<number | undefined> {
  const entries = await readPublisherStats(engine);
  return entries
    ?.filter(({ type }) => type === "candidate-pair")
    .reduce((sum, { bytesReceived }) => sum + Number(bytesReceived ?? 0), 0);
}
