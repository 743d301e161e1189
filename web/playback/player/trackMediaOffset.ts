import Hls, { type Fragment, type FragParsedData } from "hls.js";
import { declaredFrameRate, setMediaOffset } from "../sync/timeMapping";

/** A larger difference is not the packager's offset but a playlist that starts elsewhere. */
const MAX_OFFSET_SECONDS = 1;
const MIN_OFFSET_SECONDS = 0.0005;

/** MediaPackage starts the video a little after its playlist does; the first fragment tells by how much. */
export function trackMediaOffset(hls: Hls, video: HTMLMediaElement): void {
  // Parsing moves the fragment's start onto its media, so it has to be read before.
  let first: Pick<Fragment, "sn" | "level" | "start"> | undefined;
  hls.on(Hls.Events.FRAG_LOADING, (_, { frag: { type, sn, level, start } }) => {
    if (type === "main" && sn !== "initSegment") first ??= { sn, level, start };
  });
  hls.on(Hls.Events.FRAG_PARSED, function onParsed(_, { frag }: FragParsedData) {
    if (!first || frag.type !== "main" || frag.sn !== first.sn || frag.level !== first.level) return;
    hls.off(Hls.Events.FRAG_PARSED, onParsed);
    const videoStart = frag.elementaryStreams.video?.startPTS;
    if (videoStart === undefined || hls.media !== video) return;
    const fps = declaredFrameRate(video);
    const measured = videoStart - (fps ? Math.round(first.start * fps) / fps : first.start);
    if (!(Math.abs(measured) <= MAX_OFFSET_SECONDS)) return;
    const offset = Math.abs(measured) < MIN_OFFSET_SECONDS ? 0 : measured;
    setMediaOffset(video, offset);
    console.info(`[HlsPort] media offset ${offset.toFixed(4)} s (fragment ${frag.sn})`);
  });
}
