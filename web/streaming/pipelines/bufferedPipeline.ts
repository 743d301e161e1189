import { MixpanelEvent } from "../../analytics/events";
import { endLivePublishes, startLivePublish } from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import { deliveryOptionForStreamMode, securityFlagsForDam } from "../../policy/deliveryOptions";
import { drmActiveAtom } from "../../policy/securityState";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { isOtherCut } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType, StreamMode } from "../../stores/vocabulary";
import { promptForGraphicsAcceleration } from "../promptForGraphicsAcceleration";
import { damPublishRecord } from "../resumeFile";
import { nothingSelected, type Seat, seatSource } from "../seat/publisherSeat";
import { storeBufferedSource } from "../store/publisherRecords";
import { playbackStateAtom } from "../store/streamingState";
import { streamingStoreActions } from "../store/streamingStoreActions";
import type { Pipeline } from "./pipeline";
import { forgetSelection, seatPipelineState } from "./seatPipeline";

/** Sent on the window when a presentation starts. The preview pauses, and writes its position at once. */
export const PAUSE_PREVIEW_EVENT = "pause-preview-playback";

const STOP_NOT_DELIVERED_TEXT =
  "The stop did not reach the meeting. Viewers may see the file a little longer.";

export interface BufferedDeps {
  showError: (title: string, body?: string) => void;
  /** Sends "publisher-ready". */
  announceReady: (sourceType: ReturnType<typeof seatSource>) => void;
  loopRoom: (roomId: string) => void;
}

/** Files that viewers load from storage. The page only holds the seat; the room's record does the rest. */
export function createBufferedPipeline(deps: BufferedDeps, seat: Seat): Pipeline {
  return {
    name: "buffered",
    stateAtom: seatPipelineState("buffered", SourceType.DAM),

    async select({ type, damFile }, { previous, isStarting }) {
      if (!damFile) return { success: false };
      const former = previous?.damFile;
      const isOther = damFile.assetId !== former?.assetId || isOtherCut(damFile, former);
      if (isOther) streamingStoreActions.setPlaybackState(null);
      mixpanelService.track(MixpanelEvent.DesktopSwitchSource, {
        type,
        metadata: { fileName: damFile.name },
      });
      return { success: true, needsRestart: isStarting && isOther };
    },

    release: () => forgetSelection(SourceType.DAM),

    async start(source, { signal, film }) {
      const file = source?.damFile;
      if (!file) throw nothingSelected();
      const { damType, assetId, metadataDuration } = file;
      if (promptForGraphicsAcceleration(assetId)) return;
      if (sharedStore.get(playbackStateAtom)?.isPlaying) window.dispatchEvent(new Event(PAUSE_PREVIEW_EVENT));
      const preview = sharedStore.get(playbackStateAtom);
      const videoTime = film?.position ?? (preview ? (preview.currentTime ?? 0) : undefined);
      const isLooping = film ? film.isLooping : preview?.isLooping;
      const playbackState = videoTime === undefined ? undefined : { action: "pause", videoTime };
      await seat.startConnection(
        {
          pipeline: "buffered",
          option: deliveryOptionForStreamMode(StreamMode.DAM, damType),
          request: {
            streamType: StreamMode.DAM,
            damOptions: { damType, assetId, metadataDuration, playbackState },
            ...securityFlagsForDam(damType, sharedStore.get(drmActiveAtom)),
          },
          source,
          close: () => endLivePublishes({ kinds: ["dam"], endReason: "switch" }),
          goLive(roomId) {
            startLivePublish("dam", damPublishRecord(file, roomId));
            deps.announceReady(seatSource());
            // A new room doesn't loop, and the preview follows it.
            if (isLooping) deps.loopRoom(roomId);
          },
        },
        signal,
      );
    },

    async stop(endReason) {
      const roomId = sharedStore.get(publisherRoomIdAtom);
      endLivePublishes({ kinds: ["dam"], endReason });
      if (!roomId) return storeBufferedSource(null);
      // Only the service can take a buffered file from the viewers. It does so when the heartbeat has lapsed.
      await seat.giveBack(roomId, () => deps.showError(STOP_NOT_DELIVERED_TEXT));
    },
  };
}
