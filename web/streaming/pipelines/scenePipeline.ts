import { MixpanelEvent } from "../../analytics/events";
import { endLivePublishes, startLivePublish } from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType, StreamMode } from "../../stores/vocabulary";
import type { Seat } from "../seat/publisherSeat";
import { StreamingError, StreamingErrorCode } from "../streamingErrors";
import type { BufferedDeps } from "./bufferedPipeline";
import type { Pipeline } from "./pipeline";
import { forgetSelection, seatPipelineState } from "./seatPipeline";

const STOP_NOT_DELIVERED_TEXT =
  "The stop did not reach the meeting. Viewers may see the scene a little longer.";

/** 3D scenes, which viewers load from the scene service. The page only holds the seat. */
export function createScenePipeline(deps: BufferedDeps, seat: Seat): Pipeline {
  return {
    name: "scene",
    stateAtom: seatPipelineState("scene", SourceType.Miris),

    async select(source, { previous, isLive, isStarting }) {
      const mirisAssetUuid = source.mirisAssetUuid?.trim();
      if (!mirisAssetUuid) return { success: false };
      mixpanelService.track(MixpanelEvent.DesktopSwitchSource, {
        type: SourceType.Miris,
        metadata: { mirisAssetUuid },
      });
      return {
        success: true,
        source: {
          type: SourceType.Miris,
          mirisAssetUuid,
          mirisAssetName: source.mirisAssetName?.trim() || undefined,
          // A presenter who has switched it off keeps it off for the next scene.
          mirisSharedOrientationControl: previous?.mirisSharedOrientationControl !== false,
        },
        // Viewers load a scene once for each presentation. Its maker may have updated it since, and chooses it again.
        needsRestart: isLive || (isStarting && mirisAssetUuid !== previous?.mirisAssetUuid),
      };
    },

    release: () => forgetSelection(SourceType.Miris),

    async start(source, { signal }) {
      const assetId = source?.mirisAssetUuid?.trim();
      if (!assetId) throw new StreamingError("No Miris asset selected", StreamingErrorCode.INVALID_STATE);
      const sharedOrientationControl = source?.mirisSharedOrientationControl === true;
      await seat.startConnection(
        {
          pipeline: "scene",
          source: source ?? undefined,
          option: "miris",
          request: {
            streamType: StreamMode.Miris,
            mirisOptions: { assetId, sharedOrientationControl },
            // "desktop" also in a meeting: the service recognises a scene's presenter by it.
            source: "desktop",
            forensicWatermarkEnabled: false,
          },
          close: () => endLivePublishes({ kinds: ["miris"], endReason: "switch" }),
          goLive(roomId) {
            startLivePublish("miris", {
              pipeline: "miris",
              sourceKind: "miris-asset",
              drm: false,
              assetId,
              roomId,
              mirisSharedOrientationControl: sharedOrientationControl,
            });
            deps.announceReady("desktop");
          },
        },
        signal,
      );
    },

    async stop(endReason) {
      const roomId = sharedStore.get(publisherRoomIdAtom);
      if (!roomId) return endLivePublishes({ kinds: ["miris"], endReason });
      endLivePublishes({ roomId, kinds: ["miris", "dam"], endReason });
      await seat.giveBack(roomId, () => deps.showError(STOP_NOT_DELIVERED_TEXT));
    },
  };
}
