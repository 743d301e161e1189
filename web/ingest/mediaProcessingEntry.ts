// The in-page media pipeline behind one `import()`, for callers that must not load it with their own code.
export { hlsOutputFps, vuiTimingPatchArgs } from "../media/chunks/frameRates";
export {
  checkMediaPackageIngest,
  checkTranscodable,
  dolbyVisionColourWarning,
  isSpsVuiFixable,
  UnsupportedCodecError,
} from "../media/chunks/ingestVerdict";
export { processChunk } from "../media/chunks/processChunk";
export { FFmpegPool, pickPoolSize } from "../media/ffmpeg/FFmpegPool";
export { FFMPEG_CONFIG } from "../media/ffmpeg/FfmpegInstance";
export { MAX_WHOLE_FILE_REWRAP_BYTES, remuxFragmentedMp4, rewrapMatroskaToMp4 } from "../media/ffmpeg/rewrap";
export {
  discardFfmpegInstance,
  FFmpegLoadCancelledError,
  getFFmpeg,
  isFfmpegTimeout,
  preloadFFmpeg,
  resetFFmpeg,
  terminateFFmpeg,
  withFfmpegTimeout,
} from "../media/ffmpeg/sharedFfmpeg";
export { processFile } from "./channel/pipeline/processFile";
export { predictEndpointSegmentSeconds } from "./channel/pipeline/segmentSizing";
