import type { EnginePlayback } from "../../../src/shared/streamingStatus";
import type { WatermarkPosition } from "../../overlays/watermark/watermarkGeometry";
import { heldRoomAtom, storePublisherRoomId } from "../../stores/activityState";
import type { PipelineName } from "../../stores/selectedSource";
import { pipelineOf, type SelectedSource } from "../../stores/selectedSource";
import { type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import type { Quality, StreamMode } from "../../stores/vocabulary";
import { serverUrlRecord, storeBufferedSource } from "./publisherRecords";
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
