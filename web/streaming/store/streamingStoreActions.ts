import type { EnginePlayback } from "../../../src/shared/streamingStatus";
import type { WatermarkPosition } from "../../overlays/watermark/watermarkGeometry";
import { type PrimitiveAtom, sharedStore } from "../../stores/sharedStore";
import type { Quality, StreamMode } from "../../stores/vocabulary";
import { connectedPlatformsAtom, type MeetingWithRole, meetingWithRolesAtom } from "./openMeetings";
import {
  autoDetectSettingsAtom,
  currentFpsAtom,
  currentQualityAtom,
  currentResolutionAtom,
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

/** The ways in which the model of presenting changes, for components and plain functions alike. */
export const streamingStoreActions = {
  setPublisherServerRegion: setter<string | null>(publisherServerRegionAtom),
  setStreamMode: setter<StreamMode>(streamModeAtom),

  /** "unknown" says that the meeting is no longer open anywhere. */
  setConnectedPlatform({ platform, meetingId = "" }: { platform: string; meetingId?: string }): void {
    sharedStore.set(connectedPlatformsAtom, (known) => {
      const clients = { ...known, [meetingId]: platform };
      if (platform === "unknown") delete clients[meetingId];
      return clients;
    });
  },
  clearConnectedPlatforms: (): void => sharedStore.set(connectedPlatformsAtom, {}),

  /** Takes all meetings that the account has open. Any other that was named before has been left. */
  setMeetingWithRoles: (meetings: readonly MeetingWithRole[] | null | undefined): void =>
    sharedStore.set(meetingWithRolesAtom, (known) => {
      if (!meetings) return known;
      const rights = new Map<string, MeetingWithRole | null>();
      for (const id of known.keys()) rights.set(id, null);
      for (const meeting of meetings) rights.set(meeting.meetingId, meeting);
      return rights;
    }),
  setPlaybackState: setter<EnginePlayback | null>(playbackStateAtom),
  setSources(change: ScreenAccessState | ((current: ScreenAccessState) => ScreenAccessState)): void {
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
