import { damPublishAnalyticsPropsWithCache } from "../../analytics/damPublishProps";
import { isDrmAsset } from "../../analytics/drmAssets";
import { resumeLivePublish } from "../../analytics/livePublishes";
import { drmActiveAtom } from "../../policy/securityState";
import type { StreamEntry } from "../../realtime/events/streams";
import {
  getStoredPublisherRoomId,
  hasStartedHeldRoom,
  heldRoomAtom,
  publisherRoomIdAtom,
} from "../../stores/activityState";
import { type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { checkDamAssetCompleted } from "../../streaming/damAssetCompleted";
import { restoreFile, startProtectionRecord } from "../../streaming/store/publisherRecords";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { forgetOwnRoom } from "./ownPresentation";
import { isDesktopApp } from "./streamsState";

const setUnfinished = (roomId: string, isUnfinished: boolean) =>
  sharedStore.set(heldRoomAtom, (held) => (held?.roomId === roomId ? { ...held, isUnfinished } : held));

/** Joins the participant's own buffered file to the presenter's panels, which forget it with a reload. */
export function createOwnFileLink() {
  let linked: string | null = null;

  const link = (roomId: string, assetId: string, damType: DamType) => {
    const source: SelectedSource = { type: "dam", damFile: restoreFile(assetId, damType) };
    sharedStore.set(heldRoomAtom, (held) =>
      held?.roomId === roomId
        ? { ...held, source }
        : { roomId, pipeline: "buffered", source, isUnfinished: true },
    );
    // A list that comes later, after an outage for example, finds the file still selected.
    if (sharedStore.get(selectedSourceAtom)?.damFile?.assetId === assetId) return;
    sharedStore.set(selectedSourceAtom, source);
  };

  const resume = async (roomId: string, assetId: string, damType: DamType) => {
    const isComplete = await checkDamAssetCompleted(assetId, damType);
    if (getStoredPublisherRoomId() !== roomId) return;
    link(roomId, assetId, damType);
    streamingStoreActions.setPublisherRoomId(roomId, { type: "dam", damFile: restoreFile(assetId, damType) });
    setUnfinished(roomId, !isComplete);
    const drm = isDrmAsset(assetId, sharedStore.get(drmActiveAtom));
    resumeLivePublish("dam", damPublishAnalyticsPropsWithCache({ assetId, damType, roomId, drm }));
  };

  return {
    forget() {
      linked = null;
    },

    /** Called with the participant's own entry of each full list, and with the one of the list before. */
    follow(own: StreamEntry | undefined, former: StreamEntry | undefined, isFirstList: boolean): void {
      const assetId = own?.damMetadata?.assetId;
      const held = sharedStore.get(heldRoomAtom);
      if (held && held.roomId !== own?.roomId) {
        // A start that has only its seat is in no list yet.
        const wasListed = held.isUnfinished || held.roomId === former?.roomId;
        // It ended while the connection was down. The service still tells a tab that has started it and kept its seat,
        // but not when the same person presents elsewhere by now.
        const isStillTold = !own && !held.isUnfinished && hasStartedHeldRoom();
        if (wasListed && !isStillTold) forgetOwnRoom(held.roomId);
      }
      if (!own || own.streamType !== StreamMode.DAM || !assetId) {
        linked = null;
        return;
      }
      const { roomId } = own;
      const damType = (own.damMetadata?.damType ?? DamType.LOCAL) as DamType;
      const isOfThisTab = getStoredPublisherRoomId() === roomId;
      const isResumed = isOfThisTab && isFirstList && !sharedStore.get(publisherRoomIdAtom);
      const key = `${roomId}::${assetId}`;
      // What the desktop app presents belongs to its own console.
      if (key !== linked && (isOfThisTab || !isDesktopApp(own))) {
        linked = key;
        // Another device has started it, perhaps without the protection that this one presented with last.
        if (!isOfThisTab) startProtectionRecord.write(own.drmEnabled ? "drm" : "");
        link(roomId, assetId, damType);
        if (!isResumed) {
          void checkDamAssetCompleted(assetId, damType).then((isComplete) => {
            if (isComplete && linked === key) setUnfinished(roomId, false);
          });
        }
      }
      if (isResumed) void resume(roomId, assetId, damType);
    },
  };
}
