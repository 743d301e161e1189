import type { AudioInfo, VideoInfo } from "../../realtime/events/publisher";

export const MEDIA_INFO_SEPARATOR = " · ";

const TRANSFER_LABELS = { pq: "HDR PQ", hlg: "HDR HLG", sdr: "SDR" };
const CHANNEL_LABELS: Readonly<Record<number, string>> = { 1: "mono", 2: "stereo", 6: "5.1", 8: "7.1" };
/** Shorter side in pixels, with room for cropped frames. */
const RESOLUTIONS = [
  { from: 1400, to: 1460, label: "1440p" },
  { from: 1060, to: 1100, label: "1080p" },
  { from: 700, to: 740, label: "720p" },
];

function joined(parts: readonly (string | undefined)[], separator: string): string | undefined {
  return parts.filter(Boolean).join(separator) || undefined;
}

export function mediaResolutionLabel(width?: number, height?: number): string | undefined {
  const sides = [width, height].filter((side): side is number => Boolean(side));
  if (sides.length === 0) return undefined;
  const short = Math.min(...sides);
  if (Math.max(...sides) >= 3800) return "4K";
  const known = RESOLUTIONS.find(({ from, to }) => short >= from && short <= to);
  return known?.label ?? (sides.length === 2 ? sides.join("×") : `${short}p`);
}

export function fpsLabel(fps?: number): string | undefined {
  if (fps === undefined || !Number.isFinite(fps)) return undefined;
  const rounded = Math.round(fps * 100) / 100;
  return `${Number.isInteger(rounded) ? rounded : rounded.toFixed(2)} fps`;
}

export function depthAndTransferLabel({ bitDepth, transfer }: VideoInfo): string | undefined {
  return joined([bitDepth ? `${bitDepth}-bit` : undefined, transfer && TRANSFER_LABELS[transfer]], " ");
}

export function videoInfoLabel(
  video: VideoInfo | undefined,
  depthAndTransfer = video && depthAndTransferLabel(video),
): string | undefined {
  if (!video) return undefined;
  const { width, height, fps, codec } = video;
  return joined(
    [mediaResolutionLabel(width, height), fpsLabel(fps), depthAndTransfer, codec],
    MEDIA_INFO_SEPARATOR,
  );
}

export function audioInfoLabel(audio: AudioInfo | undefined): string | undefined {
  if (!audio || audio.silent) return undefined;
  const { codec, channels } = audio;
  return joined([codec, channels ? (CHANNEL_LABELS[channels] ?? `${channels} ch`) : undefined], " ");
}
