import { mediaPackageApi } from "../../api/mediaPackageApi";
import { delay } from "../../lib/delay";
import { MEDIA_PACKAGE_PLAYABLE_SEGMENTS } from "../../stores/mediaPackageProgress";
import type { MediaPackageItem } from "../../stores/uploadQueueState";

const CLOUD_PROBE_INTERVAL_MS = 3000;
const CLOUD_PROBE_MAX_FAILURES = 3;
const READY_SEGMENT_COUNT = MEDIA_PACKAGE_PLAYABLE_SEGMENTS;

/** "unavailable": the service can't tell, and the channel is taken for playable. */
export type CloudProbeState = "pending" | "ready" | "unavailable";

/** Asks whether a channel serves a playable stream, until it does. Rejects when it is aborted. */
export async function probeCloudPlayback(channelId: string, signal: AbortSignal): Promise<CloudProbeState> {
  for (let failures = 0; ; ) {
    const probe = await mediaPackageApi.probePlayback(channelId).catch(() => null);
    signal.throwIfAborted();
    if (probe?.ready && !probe.outOfSpec && (probe.duration ?? 0) > 0) return "ready";
    failures = probe ? 0 : failures + 1;
    if (failures === CLOUD_PROBE_MAX_FAILURES) return "unavailable";
    await delay(CLOUD_PROBE_INTERVAL_MS, signal);
  }
}

interface Readiness {
  isMediaPackage: boolean;
  /** Absent for a channel that was filled elsewhere. */
  localItem?: Pick<MediaPackageItem, "status" | "masterPushed">;
  segmentsIngested: number;
  cloudProbe: CloudProbeState;
  isDrm: boolean;
}

/** Whether enough of a buffered file is served to present it. */
export function isReadyToPresent(readiness: Readiness): boolean {
  const { isMediaPackage, localItem, segmentsIngested, cloudProbe, isDrm } = readiness;
  if (!isMediaPackage || localItem?.status === "ready") return true;
  const isServed = cloudProbe !== "pending";
  if (!localItem) return isServed;
  if (localItem.status === "queued" || localItem.status === "claiming" || !localItem.masterPushed)
    return false;
  return segmentsIngested >= READY_SEGMENT_COUNT && (isServed || !isDrm);
}
