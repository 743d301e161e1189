// The in-page media pipeline behind one `import()`, for callers that must not load it with their own code.
export { hlsOutputFps, vuiTimingPatchArgs } from "./chunks/frameRates";
export {
  checkMediaPackageIngest,
  checkTranscodable,
  dolbyVisionColourWarning,
  isSpsVuiFixable,
  UnsupportedCodecError,
} from "./chunks/ingestVerdict";
export { processChunk } from "./chunks/processChunk";
export { FFmpegPool, pickPoolSize } from "./ffmpeg/FFmpegPool";
export { FFMPEG_CONFIG } from "./ffmpeg/FfmpegInstance";
export { MAX_WHOLE_FILE_REWRAP_BYTES, remuxFragmentedMp4, rewrapMatroskaToMp4 } from "./ffmpeg/rewrap";
export {
  discardFfmpegInstance,
  FFmpegLoadCancelledError,
  getFFmpeg,
  isFfmpegTimeout,
  preloadFFmpeg,
  resetFFmpeg,
  terminateFFmpeg,
  withFfmpegTimeout,
} from "./ffmpeg/sharedFfmpeg";
