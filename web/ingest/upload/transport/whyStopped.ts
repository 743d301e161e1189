import { apiErrorStatus } from "../../../api/errors";
import { mayPass } from "../../../lib/retry";
import { isFileRefusal } from "../../../media/chunks/ingestVerdict";
import { FileChangedError, isUnreadableFile } from "../../../media/container/sourceAnalysisError";
import { isReadable } from "../../../media/container/sourceFile";
import { FfmpegUnavailableError } from "../../../media/ffmpeg/sharedFfmpeg";
import type { UploadFile } from "../../../stores/uploadQueueState";
import type { Outage, Stop } from "../../../stores/uploadRules";
import { DrmUploadError } from "../engine/UploadedRendition";
import { UploadStalledError } from "../engine/uploadWatchdog";
import { isOutage, isRefusedByBucket } from "./retryAsync";
import { PlanLockedError } from "./verifyUpload";

/** What the end of a run says about its file. The first rule that fits counts. */
export async function whyStopped(error: unknown, file: Pick<UploadFile, "slice">): Promise<Stop> {
  if (error instanceof DrmUploadError) return mayPass(error.cause) ? "outage" : "refused";
  if (error instanceof FileChangedError) return "changed";
  const isUnreadable = isUnreadableFile(error);
  if ((isUnreadable || error instanceof UploadStalledError) && !(await isReadable(file))) return "file";
  // Only a part of it can't be read: it would be found again at once, and take its turn from the others for ever.
  if (isUnreadable) return "fault";
  // FFmpeg's own files come from the service. A 401 about the session may pass, too.
  if (isOutage(error) || mayPass(error) || error instanceof FfmpegUnavailableError) return "outage";
  return isFileRefusal(error) || error instanceof PlanLockedError ? "refused" : "fault";
}

export function outageOf(error: unknown): Outage {
  if (isRefusedByBucket(error)) return "storage";
  return apiErrorStatus(error instanceof DrmUploadError ? error.cause : error) === 401
    ? "session"
    : "network";
}
