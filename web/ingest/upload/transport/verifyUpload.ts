import * as z from "zod/mini";
import type { HlsSegmentsConfirmation, HlsUploadPlan } from "../../../api/damApi";
import { damApi } from "../../../api/damApi";
import { apiErrorCode, isApiError } from "../../../api/errors";
import { backoffMs } from "../../../lib/backoff";
import { decodeIndexRanges } from "../../../lib/indexRanges";
import type { RetryOptions } from "../../../lib/retry";
import { withDefault } from "../../../lib/schemaFields";
import type { UploadProgress } from "../resume/resumeRecord";
import { isOutage, retryAsync, StorageUnavailableError } from "./retryAsync";

const KeptPlan = z.object({
  segmentDurations: z.array(z.number()),
  firstStartTime: withDefault(z.number(), 0),
});

/** The service holds segments of another plan for this asset. Retrying cannot help. */
export class PlanLockedError extends Error {
  constructor() {
    super(
      "This upload was started with a different segmentation and cannot be resumed (plan_locked) — upload the file again as a new file",
    );
  }
}

export class SegmentNotVerified extends Error {
  override readonly name = "SegmentNotVerified";

  constructor(
    readonly index: number,
    readonly reason: string,
  ) {
    super(`Segment ${index} not verified by the server: ${reason}`);
  }
}

/** What was thrown need not be an error. */
const toError = (label: string, thrown: unknown): unknown =>
  typeof thrown === "object" && thrown !== null ? thrown : new Error(`${label}: ${thrown}`);

/** How the plan, confirmation and completion requests are retried. */
export const serviceRetries = (signal: AbortSignal): RetryOptions => ({
  attempts: 3,
  delayMs: (attempt) => backoffMs(attempt + 1, 400),
  shouldRetry: (error) => isOutage(error) && apiErrorCode(error) !== "not_verified",
  signal,
});

export interface PlanInput extends Omit<HlsUploadPlan, "segmentDurations" | "firstStartTime"> {
  chunks: readonly { startTime: number; duration: number }[];
}

/** Registers the segment durations and returns which segments the service already holds. */
export async function planUpload({ chunks, ...file }: PlanInput, signal: AbortSignal) {
  const own = {
    segmentDurations: chunks.map(({ duration }) => Number(duration.toFixed(6))),
    firstStartTime: chunks[0]?.startTime ?? 0,
  };
  const send = (plan: typeof own) =>
    retryAsync(() => damApi.planHLSUpload({ ...file, ...plan }), serviceRetries(signal));
  const isLocked = (error: unknown) => apiErrorCode(error) === "plan_locked";

  const answer = await send(own)
    .catch((error) => {
      const kept = isApiError(error) && isLocked(error) && KeptPlan.safeParse(error.response?.data.plan).data;
      if (!kept || !isNear(own.segmentDurations, kept.segmentDurations)) throw error;
      console.warn(
        `[HLS] ${file.assetId}: the server kept the upload's existing plan (segments already confirmed) — resuming on it`,
      );
      return send(kept);
    })
    .catch((error) => {
      throw isLocked(error) ? new PlanLockedError() : toError("upload plan refused", error);
    });
  return {
    confirmed: decodeIndexRanges(answer.confirmed ?? "", chunks.length),
    sealed: answer.sealed === true,
  };
}

function isNear(own: number[], kept: number[]): boolean {
  return (
    own.length === kept.length &&
    kept.every((duration, index) => Math.abs((own[index] ?? 0) - duration) <= Math.max(0.25, duration * 0.1))
  );
}

/** Resolves when the service has found every segment in storage. An empty list only moves the anchor. */
export function confirmSegments(confirmation: HlsSegmentsConfirmation, signal: AbortSignal): Promise<void> {
  return retryAsync(async () => {
    const { rejected = [] } = await damApi.confirmHLSSegments(confirmation);
    const refused = rejected.find(({ reason }) => reason !== "storage_unavailable");
    if (refused) throw new SegmentNotVerified(refused.index, refused.reason);
    if (rejected.length > 0) throw new StorageUnavailableError("storage unavailable");
  }, serviceRetries(signal)).catch((error) => {
    throw toError("segment confirm failed", error);
  });
}

/**
 * Plans the upload and checks a resume state against the service, whose list of segments wins. The resume
 * state is returned only if it fits the plan, with its anchor at the start of its confirmed stretch.
 */
export async function verifyUploadOnServer(
  plan: PlanInput,
  resume: UploadProgress | undefined,
  signal: AbortSignal,
): Promise<{ confirmed: number[]; resume?: UploadProgress }> {
  const { confirmed, sealed } = await planUpload(plan, signal);
  const planned = plan.chunks.length;
  const count = `${confirmed.length}/${planned}`;
  console.info(
    `[HLS] server-verified upload: ${count} segments already confirmed${sealed ? " (sealed)" : ""}`,
  );
  if (!resume) return { confirmed };
  if (resume.totalChunks !== planned) {
    console.warn(
      `[HLS] resume plan mismatch (${resume.totalChunks} vs ${planned} chunks) — re-uploading from the start`,
    );
    return { confirmed };
  }
  console.info(`[HLS] resuming upload after reload: ${count} segments already on S3`);
  const held = new Set(confirmed);
  let { anchor } = resume;
  while (held.has(anchor) && held.has(anchor - 1)) anchor -= 1;
  return { confirmed, resume: { ...resume, segments: confirmed, anchor } };
}
