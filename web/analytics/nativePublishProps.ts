import type { DesktopApi } from "../../src/shared/desktopApi";
import type { StreamingStatus } from "../../src/shared/streamingStatus";
import { delay } from "../lib/delay";
import { formatMbps, resolutionLabel } from "../lib/formatters";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { compactProps } from "./compactProps";
import { containerOf } from "./fileExtension";
import type { EventProperties } from "./scrubEventProperties";
import { DESKTOP_SOURCE_KINDS } from "./sourceVocabulary";

/** The encoder takes up a file's frame rate and bitrate some frames after the start. */
const NATIVE_REFRESH_TRIES = 6;
const NATIVE_REFRESH_DELAY_MS = 250;
const FPS_TOLERANCE = 0.01;

export type NativePublishContext = {
  sourceType?: string | null;
  roomId?: string;
  forensicWatermarkEnabled?: boolean;
};

/** Describes a publish of the desktop engine: its source and what the encoder makes of it. */
export function nativeStreamAnalyticsProps(status: StreamingStatus | null | undefined): EventProperties {
  const video = status?.source?.video;
  const audio = status?.source?.audio;
  const output = status?.output;
  const file = video?.type === "file" ? video : undefined;
  const activeAudio = audio?.active ? audio : undefined;
  return compactProps({
    pipeline: "webrtc",
    delivery: "webrtc",
    sourceKind: DESKTOP_SOURCE_KINDS[video?.type ?? ""],
    drm: false,
    sourceContainer: file && containerOf(file.container, file.filePath),
    sourceVideoCodec: file?.codec,
    sourceVideoProfile: file?.profile,
    sourceAudioCodec: file && activeAudio?.codec,
    sourceBitrate: file?.bitrate || undefined,
    sourceWidth: video?.sourceWidth || video?.width || undefined,
    sourceHeight: video?.sourceHeight || video?.height || undefined,
    sourceFps: video?.sourceFps || video?.fps || undefined,
    sourceBitDepth: video?.bitDepth || undefined,
    sourcePixelFormat: video?.pixelFormat,
    sourceColorSpace: video?.colorSpace,
    sourceColorRange: video?.colorRange,
    sourceColorTransfer: video?.colorTransfer,
    sourceHdr: video?.hdr,
    sourceHdrPeakNits: video?.hdr === true ? video.hdrPeakNits : undefined,
    sourceAudioChannels: activeAudio?.channels,
    sourceAudioSampleRate: activeAudio?.sampleRate,
    outputVideoCodec: output?.video?.codec,
    outputWidth: output?.video?.width || undefined,
    outputHeight: output?.video?.height || undefined,
    outputFps: output?.video?.fps || undefined,
    outputBitrate: output?.video?.bitrate || undefined,
    outputHardwareEncoder: output?.video?.hardwareAccelerated,
    outputAudioCodec: output?.audio?.enabled ? output.audio.codec : undefined,
  });
}

export function nativePublishAnalyticsProps(
  status: StreamingStatus | null | undefined,
  { sourceType, roomId, forensicWatermarkEnabled }: NativePublishContext,
): EventProperties {
  const output = status?.output;
  return {
    ...nativeStreamAnalyticsProps(status),
    fps: output?.video?.fps,
    resolution: resolutionLabel(output?.video?.width),
    bitRate: formatMbps(output?.video?.bitrate),
    hasAudio: output?.audio?.enabled,
    hasPreview: status?.preview?.enabled,
    ...(sourceType && { sourceType }),
    roomId,
    forensicWatermarkEnabled,
  };
}

/** False while the encoder still runs with the values from before a file source was taken up. */
export function outputMatchesSource(status: StreamingStatus): boolean {
  const source = status.source?.video;
  const output = status.output?.video;
  if (source?.type !== "file" || !output) return true;
  if (source.sourceFps) {
    if (typeof output.fps !== "number") return false;
    if (Math.abs(output.fps - source.sourceFps) > FPS_TOLERANCE) return false;
  }
  return !source.recommendedBitrate || output.bitrate === source.recommendedBitrate;
}

/** Returns the engine's status once the encoder follows the source, or the last one when it never does. */
export async function readSettledStatus(
  streaming: Pick<DesktopApi["streaming"], "getStatus">,
): Promise<StreamingStatus | null> {
  let status = await streaming.getStatus();
  for (let tries = 0; status && !outputMatchesSource(status) && tries < NATIVE_REFRESH_TRIES; tries += 1) {
    await delay(NATIVE_REFRESH_DELAY_MS);
    status = await streaming.getStatus();
  }
  return status;
}

export function makeNativePublishPropsRefresher(
  context: NativePublishContext,
): (() => Promise<EventProperties | null>) | undefined {
  const streaming = getDesktopBridge()?.streaming;
  if (!streaming?.getStatus) return undefined;
  return async () => {
    const status = await readSettledStatus(streaming);
    const type = status?.source?.video?.type;
    return type && type !== "none" ? nativePublishAnalyticsProps(status, context) : null;
  };
}
