import { storageOwner } from "../../analytics/damPublishProps";
import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { getPlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import {
  activeDamAssetIdAtom,
  heldRoomAtom,
  publisherRoomIdAtom,
  streamingLoadingDirectionAtom,
} from "../../stores/activityState";
import { isReplaceableAtom } from "../../stores/presentation";
import { isSameCopy, type SelectedDamFile, selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore, untilTrue } from "../../stores/sharedStore";
import { DamType, type PlaybackMode } from "../../stores/vocabulary";
import { promptForGraphicsAcceleration } from "../../streaming/promptForGraphicsAcceleration";
import { isPresentedWithDrmAtom, needsOwnPresentation } from "../../streaming/protectionBlock";
import { isBoundToOtherTab } from "../../streaming/seat/confirmOtherMeetings";
import { confirmWithoutDrm, losesDrm } from "../../streaming/seat/confirmWithoutDrm";
import { deselectSource } from "../../streaming/sources";
import { isBufferedLiveAtom } from "../../streaming/store/liveState";
import { streaming } from "../../streaming/streaming";
import { presentCheck } from "./presentCheck";
import { type BufferedSelection, showSwitchFailed, switchLiveSource } from "./switchLiveSource";

/** A prepared file, as a list knows it. */
export interface PickedDamFile {
  id: string;
  name: string;
  thumbnailUrl?: string;
  vttUrl?: string;
  /** Seconds. */
  duration?: number;
  createdAt?: string | number;
  fileSize?: number;
  /** False when there is no encrypted copy of it. */
  drmProtected?: boolean | null;
}

export interface PickExtras extends Pick<SelectedDamFile, "expiresAt" | "sourceDamType" | "sourceAssetId"> {
  /** The channel that holds the file: it is presented in the file's place. */
  mediaPackageChannelId?: string | null;
  playbackMode?: string | null;
  isCustomerBucket?: boolean | null;
}

function damFileOriginFields(damType: DamType, fileId: string, extras: PickExtras) {
  const { mediaPackageChannelId, sourceDamType, sourceAssetId, playbackMode } = extras;
  const storage = storageOwner(extras.isCustomerBucket);
  return {
    ...(mediaPackageChannelId
      ? { sourceDamType: damType, sourceAssetId: fileId }
      : sourceDamType && { sourceDamType, sourceAssetId }),
    ...(playbackMode && { playbackMode: playbackMode as PlaybackMode }),
    ...(storage && { storage }),
  };
}

export function damSourceOf(
  damType: DamType,
  file: PickedDamFile,
  extras: PickExtras = {},
): BufferedSelection {
  const { id, name, thumbnailUrl, vttUrl, fileSize, duration, createdAt, drmProtected } = file;
  const channelId = extras.mediaPackageChannelId;
  return {
    type: "dam",
    damFile: {
      assetId: channelId || id,
      name,
      damType: channelId ? DamType.MEDIAPACKAGE : damType,
      expiresAt: extras.expiresAt,
      metadataDuration: duration,
      createdAt,
      drmProtected:
        channelId || damType === DamType.MEDIAPACKAGE
          ? isDrmMediaPackageAsset(channelId || id)
          : (drmProtected ?? undefined),
      ...damFileOriginFields(damType, id, extras),
    },
    thumbnailUrl,
    vttUrl,
    fileSize,
  };
}

/** Until a window that was selected has been captured or refused, nobody knows whether it takes the room's place. */
const isRoomSettledAtom = atom(
  (get) => !get(isBufferedLiveAtom) || get(streamingLoadingDirectionAtom) !== "switching",
);

/** An upload that has become playable selects itself, also while the room sees something else. */
const isElsewhereLive = ({ damFile }: BufferedSelection) =>
  sharedStore.get(isReplaceableAtom) && sharedStore.get(activeDamAssetIdAtom) !== damFile.assetId;

/**
 * For a press on the file on air, which keeps it there. Returns whether nothing is to be done for that; during a switch
 * away from it, it has to be selected again.
 */
export function keepOnAir(): boolean {
  streaming.noteChoice();
  return sharedStore.get(streamingLoadingDirectionAtom) !== "switching";
}

/** Returns whether the presentation can go on with the file. */
function moveLiveRoom(source: BufferedSelection): boolean {
  const roomId = sharedStore.get(publisherRoomIdAtom);
  if (!roomId || !sharedStore.get(isBufferedLiveAtom) || needsOwnPresentation(source)) return false;
  switchLiveSource(getPlaybackRecordChannel(), roomId, source).catch((error: unknown) => {
    console.error("[useDAMFileSelection] Error switching source:", error);
    showSwitchFailed();
  });
  return true;
}

/**
 * Makes a prepared file the selected source; a live presentation moves to it. Resolves with false when nothing
 * was selected.
 */
export async function selectDamFile(
  damType: DamType,
  file: PickedDamFile,
  extras?: PickExtras,
): Promise<boolean> {
  const isLatest = streaming.noteChoice();
  await untilTrue(isRoomSettledAtom);
  const source = damSourceOf(damType, file, extras);
  const { assetId } = source.damFile;
  const selected = sharedStore.get(selectedSourceAtom)?.damFile;
  const isSelected = () => sharedStore.get(selectedSourceAtom)?.damFile?.assetId === assetId;
  // What is on air stays as it is, also if it was prepared again.
  const isKept = sharedStore.get(activeDamAssetIdAtom) === assetId;
  if (
    selected &&
    isSelected() &&
    (isKept || isSameCopy(selected, source.damFile)) &&
    !isElsewhereLive(source)
  )
    return false;
  if (isElsewhereLive(source)) {
    if (promptForGraphicsAcceleration(assetId)) return false;
    if (sharedStore.get(heldRoomAtom)?.isElsewhere && (await isBoundToOtherTab())) return false;
    // The room would go on without DRM.
    if (!sharedStore.get(isPresentedWithDrmAtom) && losesDrm(source.damFile)) {
      const agreed = confirmWithoutDrm(source.damFile, new AbortController().signal).then(() => true);
      if (!(await agreed.catch(() => false)) || !isLatest()) return false;
    }
    if (moveLiveRoom(source)) return true;
    // Any other presentation has to end for it, and there is no way back.
    if (!(await presentCheck(source.damFile))) return false;
    // The presenter may have gone on to something else before the service answered.
    if (!isLatest()) return false;
    if (!getDesktopBridge()) mixpanelService.track(MixpanelEvent.MeetingRoomStartPresenting);
  }
  const { success } = await streaming.selectSource(source);
  // The file that was picked just before it has gone on air first.
  if (success && isSelected() && isElsewhereLive(source)) moveLiveRoom(source);
  return success;
}

/** The file is gone: it is no longer selected. */
export const deselectDamFile = (damType: DamType, assetId: string): void =>
  deselectSource(({ damFile }) => damFile?.damType === damType && damFile.assetId === assetId);
