import Hls, { type Fragment } from "hls.js";
import { firstFrameTime, listTrackFragments } from "../../media/chunks/fragments";
import { declaredFrameRate, setMediaOffset } from "../sync/timeMapping";

/** A larger difference is not the packager's offset but a playlist that starts elsewhere. */
const MAX_OFFSET_SECONDS = 1;
const MIN_OFFSET_SECONDS = 0.0005;

/** MediaPackage starts the video a little after its playlist does; the first fragment tells by how much. */
export function trackMediaOffset(hls: Hls, video: HTMLMediaElement): void {
  // Parsing moves the fragment's start onto its media, so it has to be read before.
  let first: Pick<Fragment, "sn" | "level" | "start"> | undefined;
  let muxedVideoStart: number | undefined;
  const isFirst = ({ type, sn, level }: Fragment) =>
    type === "main" && sn === first?.sn && level === first.level;

  hls.on(Hls.Events.FRAG_LOADING, (_, { frag: { type, sn, level, start } }) => {
    if (type === "main" && sn !== "initSegment") first ??= { sn, level, start };
  });
  // Of muxed fMP4, as protected channels serve it, hls.js reports one start for audio and video together.
  hls.on(Hls.Events.BUFFER_APPENDING, function onAppending(_, { type, frag, data, offset = 0 }) {
    if (!isFirst(frag)) return;
    hls.off(Hls.Events.BUFFER_APPENDING, onAppending);
    const init = frag.initSegment?.data;
    const start = type === "audiovideo" && init ? firstFrameTime(listTrackFragments(data, init)) : undefined;
    if (start !== undefined) muxedVideoStart = start + offset;
  });
  hls.on(Hls.Events.FRAG_PARSED, function onParsed(_, { frag }) {
    if (!first || !isFirst(frag)) return;
    hls.off(Hls.Events.FRAG_PARSED, onParsed);
    const videoStart = frag.elementaryStreams.video?.startPTS ?? muxedVideoStart;
    if (videoStart === undefined || hls.media !== video) return;
    const fps = declaredFrameRate(video);
    const measured = videoStart - (fps ? Math.round(first.start * fps) / fps : first.start);
    if (!(Math.abs(measured) <= MAX_OFFSET_SECONDS)) return;
    const offset = Math.abs(measured) < MIN_OFFSET_SECONDS ? 0 : measured;
    setMediaOffset(video, offset);
    console.info(`[HlsPort] media offset ${offset.toFixed(4)} s (fragment ${frag.sn})`);
  });
}
