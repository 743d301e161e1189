import Hls, { type BufferCodecsData, type Level, type ManifestParsedData } from "hls.js";
import { roundTo } from "../../../lib/numbers";
import { positiveIntOrUndefined, splitCodecsString } from "../../../media/info/codecsString";
import { keySystemOfKeyFormat } from "../drm/keySystems";
import { type DrmSystem, rememberDeliveryInfo } from "./deliveryInfo";
import { cdnCacheResult, noteFragmentLoaded, noteLibraryError } from "./deliveryQos";
import type { PlaybackReporter } from "./playbackReporter";
import type { PlaybackContext, PlaybackDescription } from "./playbackSession";

interface HlsPlaybackOptions {
  lowLatency: boolean;
  drm: boolean;
  /** Given when it is known before the first key loads. */
  drmSystemUsed?: DrmSystem;
  getContext(): PlaybackContext;
  onMediaChange(): void;
}

/** Feeds the reporter's session with what an hls.js instance reports, for as long as the instance lives. */
export function trackHlsPlayback(hls: Hls, reporter: PlaybackReporter, options: HlsPlaybackOptions): void {
  trackPlayback(hls, reporter, options);
  trackDelivery(hls, reporter, options);
}

/** What plays: the session, its renditions and its protection. */
function trackPlayback(hls: Hls, reporter: PlaybackReporter, options: HlsPlaybackOptions): void {
  const { lowLatency, drm, getContext, onMediaChange } = options;
  let { drmSystemUsed } = options;
  let lastLevel: number | undefined;

  hls.on(Hls.Events.MANIFEST_PARSED, (_, manifest) => {
    const context = getContext();
    const drmSystems = drmSystemUsed ? [drmSystemUsed] : [];
    const { session, isContinued } = reporter.open({ ...context, lowLatency, drm, drmSystems });
    const info = { delivery: undefined, ...(drmSystemUsed && { drmSystem: drmSystemUsed }) };
    rememberDeliveryInfo(context, info, { replace: !isContinued });
    describeManifest(session.description, manifest);
    lastLevel = undefined;
    onMediaChange();
  });
  hls.on(Hls.Events.LEVEL_SWITCHED, (_, { level: index }) => {
    const { session } = reporter;
    const level = hls.levels[index];
    if (!session || !level) return;
    if (lastLevel !== undefined && lastLevel !== index) session.levelSwitches += 1;
    lastLevel = index;
    session.maxHeightPlayed = Math.max(session.maxHeightPlayed, level.height || 0);
    describeBestLevel(session.description, level);
    onMediaChange();
  });
  hls.on(Hls.Events.AUDIO_TRACK_SWITCHED, (_, track) => {
    const channels = positiveIntOrUndefined(track.channels);
    if (reporter.session && channels) reporter.session.description.audioChannels = channels;
  });
  hls.on(Hls.Events.KEY_LOADED, (_, { keyInfo }) => {
    const system = keySystemOfKeyFormat(keyInfo.decryptdata.keyFormat);
    if (!system) return;
    drmSystemUsed = system;
    if (reporter.session) reporter.session.description.drmSystems = [system];
    rememberDeliveryInfo(getContext(), { drmSystem: drmSystemUsed });
  });
}

/** How it arrives. */
function trackDelivery(
  hls: Hls,
  reporter: PlaybackReporter,
  { lowLatency, onMediaChange }: HlsPlaybackOptions,
): void {
  hls.on(Hls.Events.MANIFEST_LOADING, () => reporter.noteManifestRequested());
  hls.on(Hls.Events.FRAG_LOADED, (_, { frag, networkDetails }) => {
    if (frag.type !== "main") return;
    noteFragmentLoaded(reporter.qos, frag.stats, frag.duration, cdnCacheResult(networkDetails), Date.now());
  });
  hls.on(Hls.Events.BUFFER_CODECS, (_, tracks) => {
    if (!reporter.session) return;
    describeCodecs(reporter.session.description, tracks);
    onMediaChange();
  });
  hls.on(Hls.Events.ERROR, (_, { details, fatal }) => {
    const { session } = reporter;
    if (!session || details === Hls.ErrorDetails.LEVEL_PARSING_ERROR) return;
    if (details === Hls.ErrorDetails.BUFFER_STALLED_ERROR) session.stalls += 1;
    if (!fatal) noteLibraryError(session.qos, details);
  });

  reporter.trackElementQos({
    sampleProps: () => ({
      bandwidthEstimateKbps: Math.round(hls.bandwidthEstimate / 1000) || undefined,
      ...(lowLatency && {
        liveLatencySec: roundTo(hls.latency, 2),
        liveTargetLatencySec: hls.targetLatency && roundTo(hls.targetLatency, 2),
      }),
    }),
  });
}

function describeManifest(
  description: PlaybackDescription,
  { levels, audioTracks }: ManifestParsedData,
): void {
  const audioTrack = audioTracks.find((track) => track.default) ?? audioTracks[0];
  description.videoCodec = levels[0]?.videoCodec || description.videoCodec;
  description.audioCodec = levels[0]?.audioCodec || description.audioCodec;
  description.renditionHeights = levels.map(({ height }) => height).filter(Boolean);
  description.audioChannels = positiveIntOrUndefined(audioTrack?.channels);
}

/** The level with the highest bitrate that was played stands for the stream. */
function describeBestLevel(description: PlaybackDescription, level: Level): void {
  if (description.declaredBitrate !== undefined && level.bitrate <= description.declaredBitrate) return;
  description.declaredBitrate = level.bitrate;
  // `level.videoRange` would claim SDR for a level that declares nothing.
  description.videoRange = level.attrs["VIDEO-RANGE"] || undefined;
  description.frameRate = level.frameRate || undefined;
}

function describeCodecs(
  description: PlaybackDescription,
  { video, audio, audiovideo }: BufferCodecsData,
): void {
  const muxed = splitCodecsString(audiovideo?.codec || audiovideo?.levelCodec);
  description.videoCodec = video?.codec || video?.levelCodec || muxed.video || description.videoCodec;
  description.audioCodec = audio?.codec || audio?.levelCodec || muxed.audio || description.audioCodec;
}
