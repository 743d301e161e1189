import type { FeatureDefaults } from "../../../web/api/workspacesApi";

export interface RequestedProtection {
  streamType?: string;
  damType?: string;
  drmEnabled?: boolean;
  /** The file is known to have no encrypted copy. */
  isPlainFile?: boolean;
  forensicWatermarkEnabled?: boolean;
}

/** The code of the refusal when a presentation may not be protected, or left unprotected, like this. */
export function protectionRefusal(wish: RequestedProtection, defaults: FeatureDefaults): string | undefined {
  const { streamType = "webrtc", damType, forensicWatermarkEnabled: isForensic = false } = wish;
  const isFile = streamType === "dam" || streamType === "mediapackage";
  const isRealTime = streamType === "webrtc";
  const isBufferedScreen = streamType === "buffered-screenshare";
  // Files of these kinds were protected, or not, when they were prepared: the request says nothing about it.
  const isPreparedElsewhere = damType === "mediapackage" || damType === "mediamtx";
  const isDrm = wish.drmEnabled ?? false;

  if (isDrm && isForensic) return "drm_forensic_exclusive";
  if (isDrm && !isFile && !isBufferedScreen) return "drm_unsupported_for_source";
  if (isDrm && wish.isPlainFile) return "drm_unavailable_for_file";
  if (isForensic && !isRealTime && !isBufferedScreen) return "forensic_unsupported_for_source";
  if (defaults.drmDefault === "always" || defaults.drmDefault === "hardware_always") {
    return isDrm || (isFile && isPreparedElsewhere && !wish.isPlainFile) ? undefined : "drm_required";
  }
  if (defaults.forensicWatermarkDefault === "always" && !isForensic) return "forensic_required";
  return undefined;
}
