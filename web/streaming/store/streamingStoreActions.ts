import type { EnginePlayback, EngineSourceVideo, StreamingStatus } from "../../../src/shared/streamingStatus";
import type { WatermarkPosition } from "../../overlays/watermark/watermarkGeometry";
import { heldRoomAtom, storePublisherRoomId, streamingStatusAtom } from "../../stores/activityState";
import type { PipelineName } from "../../stores/selectedSource";
import {
  isSameSource,
  pipelineOf,
  type SelectedSource,
  selectedSourceAtom,
} from "../../stores/selectedSource";
import { type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import type { Quality, StreamMode } from "../../stores/vocabulary";
import { followEngine, nextSelection } from "./nextState";
import { serverUrlRecord, storeBufferedSource } from "./publisherRecords";
import { isHdrReinitInProgress, isModeSwitchInProgress } from "./streamingGuards";
import {
  autoDetectSettingsAtom,
  connectedPlatformsAtom,
  currentFpsAtom,
  currentQualityAtom,
  currentResolutionAtom,
  filePathsAtom,
  type MeetingsWithRoles,
  meetingWithRolesAtom,
  perFileStreamModesAtom,
  playbackStateAtom,
  previewEnabledAtom,
  publisherServerRegionAtom,
  type ScreenAccessState,
  type StreamFps,
  type StreamResolution,
  screenAccessStateAtom,
  streamModeAtom,
  watermarkPositionAtom,
  watermarkTextAtom,
} from "./streamingState";

/** A file's position changes many times a second; only the playbar follows it. */
function splitPlayback(status: StreamingStatus): { status: StreamingStatus; playback?: EnginePlayback } {
  const video = status.source?.video;
  if (!status.source || !video?.playback) return { status };
  const { playback, ...rest } = video;
  return { status: { ...status, source: { ...status.source, video: rest } }, playback };
}

const selectionGuards = () => ({
  modeSwitch: isModeSwitchInProgress(),
  hdrReinit: isHdrReinitInProgress(),
});

/** The engine says that it no longer has this source of its own. */
export const isLostToEngine = (source: SelectedSource, status: StreamingStatus | null): boolean =>
  status !== null && nextSelection(source, status, selectionGuards()) === null;

const presentedByEngine = () => {
  const held = sharedStore.get(heldRoomAtom);
  return held?.pipeline === "engine" ? held.source : undefined;
};

/** Takes in a status of the engine, or forgets the last one. Whoever receives one calls `streaming.takeStatus`. */
function setStreamingStatus(given: StreamingStatus | null): void {
  const modeSwitch = isModeSwitchInProgress();
  const current = sharedStore.get(selectedSourceAtom);
  const isFollowed = given && !modeSwitch && current?.type !== "dam";
  const { status, playback } = isFollowed ? splitPlayback(given) : { status: given ?? {} };
  if (playback) sharedStore.set(playbackStateAtom, playback);
  sharedStore.set(streamingStatusAtom, status);

  const presented = presentedByEngine();
  // A refused screen may stay selected beside what viewers see, and so does what the engine is about to show.
  const isAnother = current && presented && !isSameSource(current, presented);
  const next = isAnother ? current : nextSelection(current, status, selectionGuards());
  if (current && modeSwitch && status.source?.video?.type === "none") {
    console.info("[setStreamingStatus] blocked source clear (modeSwitchInProgress)", current.type);
  }
  if (current && !next) {
    console.info("[setStreamingStatus] clearing selectedSource (empty native source)", current.type);
  }
  sharedStore.set(selectedSourceAtom, next);
  const video = status.source?.video;
  if (video) followPresented(next, video);
}

/** Viewers see what the engine captures, whatever is selected for the next start. */
function followPresented(selected: SelectedSource | null, video: EngineSourceVideo): void {
  sharedStore.set(heldRoomAtom, (held) => {
    if (held?.pipeline !== "engine") return held;
    const isSelected = selected !== null && followEngine(selected, video) === selected;
    const source = (isSelected ? selected : followEngine(held.source ?? null, video)) ?? undefined;
    return source === held.source ? held : { ...held, source };
  });
}

const setter =
  <Value>(target: PrimitiveAtom<Value>) =>
  (value: Value): void =>
    sharedStore.set(target, () => value);

function setEntry<Value>(
  target: PrimitiveAtom<ReadonlyMap<string, Value>>,
  key: string,
  value?: Value,
): void {
  const entries = new Map(sharedStore.get(target));
  if (value === undefined) entries.delete(key);
  else entries.set(key, value);
  sharedStore.set(target, entries);
}

/** The ways in which the model of presenting changes, for components and plain functions alike. */
export const streamingStoreActions = {
  setStreamingStatus,

  /** The held room shows another source. `former` is given until the room has confirmed that. */
  setPresentedSource(source: SelectedSource | undefined, former?: SelectedSource): void {
    sharedStore.set(
      heldRoomAtom,
      (held) => held && { roomId: held.roomId, pipeline: held.pipeline, source, former },
    );
    storeBufferedSource(source?.damFile ?? null);
  },

  setPublisherRoomId(
    roomId: string | null,
    source?: SelectedSource,
    pipeline: PipelineName = source ? pipelineOf(source) : "engine",
  ): void {
    sharedStore.set(heldRoomAtom, roomId ? { roomId, pipeline, source } : null);
    // A buffered screenshare ends with its page: nobody looks for its room after a reload.
    storePublisherRoomId(pipeline === "screenshare" ? null : roomId);
    storeBufferedSource((roomId && source?.damFile) || null);
  },

  /** The page no longer counts as presenting in the room. */
  forgetRoom(roomId: string): void {
    if (sharedStore.get(heldRoomAtom)?.roomId !== roomId) return;
    streamingStoreActions.setPublisherRoomId(null);
    streamingStoreActions.setMeetingWithRoles(null);
    streamingStoreActions.setPublisherServerRegion(null);
    serverUrlRecord.write(null);
  },

  setPublisherServerRegion: setter<string | null>(publisherServerRegionAtom),
  setStreamMode: setter<StreamMode>(streamModeAtom),
  setFilePath: (fileName: string, path: string) => setEntry(filePathsAtom, fileName, path),
  removeFilePath: (fileName: string) => setEntry(filePathsAtom, fileName),
  setPerFileStreamMode: (fileName: string, mode: StreamMode) =>
    setEntry(perFileStreamModesAtom, fileName, mode),
  removePerFileStreamMode: (fileName: string) => setEntry(perFileStreamModesAtom, fileName),

  /** "unknown" says that the meeting is no longer open anywhere. */
  setConnectedPlatform({ platform, meetingId = "" }: { platform: string; meetingId?: string }): void {
    sharedStore.set(connectedPlatformsAtom, (platforms) => {
      if (platform === "unknown") {
        if (!Object.hasOwn(platforms, meetingId)) return platforms;
        const { [meetingId]: _closed, ...others } = platforms;
        return others;
      }
      return platforms[meetingId] === platform ? platforms : { ...platforms, [meetingId]: platform };
    });
  },
  clearConnectedPlatforms: (): void => sharedStore.set(connectedPlatformsAtom, {}),

  setSelectedSource: setter<SelectedSource | null>(selectedSourceAtom),
  setMeetingWithRoles: setter<MeetingsWithRoles | null>(meetingWithRolesAtom),
  setPlaybackState: setter<EnginePlayback | null>(playbackStateAtom),
  setSources(change: (current: ScreenAccessState) => ScreenAccessState): void {
    sharedStore.set(screenAccessStateAtom, change);
  },
  setWatermark: setter<string>(watermarkTextAtom),
  setWatermarkPosition: setter<WatermarkPosition>(watermarkPositionAtom),
  setAutoDetectSettings: setter<boolean>(autoDetectSettingsAtom),
  setCurrentResolution: setter<StreamResolution>(currentResolutionAtom),
  setCurrentFps: setter<StreamFps>(currentFpsAtom),
  setCurrentQuality: setter<Quality>(currentQualityAtom),
  setPreviewEnabled: setter<boolean>(previewEnabledAtom),
};
