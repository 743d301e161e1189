import type { EnginePlayback } from "../../../src/shared/streamingStatus";
import type { WatermarkPosition, WatermarkSize } from "../../overlays/watermark/watermarkGeometry";
import { publisherRoomIdAtom, streamingStatusAtom } from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { type Atom, atom, type Getter, type sharedStore } from "../../stores/sharedStore";
import { ALLOWED_STREAM_MODES, ConnectionStatus, Quality, StreamMode } from "../../stores/vocabulary";

/*
 * The page's model of presenting from the desktop, beside what web/stores/activityState holds for everybody.
 * The setters for other folders are in `streamingStoreActions`, and components that only show a value take its `...AtomRead`.
 */

/** For a function that reads the store and must not change it. */
export type StreamingStore = Pick<typeof sharedStore, "get">;

const readOnly = <Value>(source: Atom<Value>) => atom((get) => get(source));

export const publisherRoomIdAtomRead = readOnly(publisherRoomIdAtom);

/** Position and frame facts of a file that the engine plays. */
export const playbackStateAtom = atom<EnginePlayback | null>({});

/** How often the service has refused to release a seat whose video had ended. */
export const seatReleaseFailureCountAtom = atom(0);

/** How often the engine has opened the film on air once more. What plays it follows the room anew after each time. */
export const reopeningsAtom = atom(0);

/**
 * The latest presentation has ended by Stop, which rewinds the preview of a film. After a loss it stays where the room stood.
 * Null before the first one.
 */
export const isStoppedByHandAtom = atom<boolean | null>(null);

/**
 * Stop leaves nothing selected if the film that was added last hasn't been shown: it can be the next client's, and what
 * viewers have seen the last one's.
 */
export const isChoiceDueAtom = atom(false);

/** The delivery mode chosen for files. */
export const streamModeAtom = atom<StreamMode>(StreamMode.WebRTC);

/** A source that can only be sent in real time ignores the mode chosen for files. */
export const streamModeAtomRead = atom((get) => {
  const source = get(selectedSourceAtom);
  const isAlwaysLive =
    source && ALLOWED_STREAM_MODES[source.type].every((mode) => mode === StreamMode.WebRTC);
  return isAlwaysLive ? StreamMode.WebRTC : get(streamModeAtom);
});

/** How a source goes out: the engine sends each file that is chosen by its path. */
export function effectiveStreamModeOf(get: Getter, source: SelectedSource | null): StreamMode {
  if (source?.type === "dam") return StreamMode.DAM;
  return source?.type === "file" ? StreamMode.WebRTC : get(streamModeAtomRead);
}
/** @public */
export const effectiveStreamModeAtom = atom((get) => effectiveStreamModeOf(get, get(selectedSourceAtom)));

/** The file that the engine holds, which follows the selection a moment later. */
export const streamingFilePathAtom = atom((get) => get(streamingStatusAtom).source?.video?.filePath ?? null);

export interface ScreenAccessState {
  screen: {
    hasPermission: boolean;
    checking: boolean;
    /** Something runs that must not be captured. */
    blocked: boolean;
    blockedProcesses: unknown[];
  };
}

export const screenAccessStateAtom = atom<ScreenAccessState>({
  screen: { hasPermission: false, checking: true, blocked: false, blockedProcesses: [] },
});

export const watermarkTextAtom = atom("");
export const watermarkPositionAtom = atom<WatermarkPosition>({ x: 0.5, y: 0.85 });
export const watermarkSizeAtom = atom<WatermarkSize>("small");

export type StreamResolution = "source" | "720p" | "1080p" | "4k";
export type StreamFps = "source" | 30 | 60;

export const autoDetectSettingsAtom = atom(true);
export const currentResolutionAtom = atom<StreamResolution>("source");
export const currentFpsAtom = atom<StreamFps>("source");
export const currentQualityAtom = atom<Quality>(Quality.Medium);

export const autoDetectSettingsAtomRead = readOnly(autoDetectSettingsAtom);
export const currentResolutionAtomRead = readOnly(currentResolutionAtom);
export const currentFpsAtomRead = readOnly(currentFpsAtom);
export const currentQualityAtomRead = readOnly(currentQualityAtom);

/** The loopback preview is wanted. */
export const previewEnabledAtom = atom(true);
export const previewEnabledAtomRead = readOnly(previewEnabledAtom);
export const isLocalPublisherActiveAtom = atom((get) => {
  const state = get(streamingStatusAtom).publishers?.local;
  return state === ConnectionStatus.Connecting || state === ConnectionStatus.Connected;
});

/** The region of the gateway that the presentation goes to. */
export const publisherServerRegionAtom = atom<string | null>(null);

export const hdrEnabledAtom = atom(false);
