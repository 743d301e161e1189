import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { mediaPackageChannelCountAtom } from "../../ingest/channel/queue/mediaPackageState";
import { isChannelModeAtom } from "../../policy/bufferState";
import { drmActiveAtom, drmEnforcedAtom } from "../../policy/securityState";
import { TURN_OFF_DRM_TEXT, UPLOADED_WITHOUT_DRM_TEXT } from "../../policy/securityTexts";
import {
  mediaPackageRowContextAtom,
  removeChannelFile,
  retryChannelFile,
  selectChannelFile,
} from "../../sources/channels/channelFiles";
import { keepOnAir } from "../../sources/files/damFileSelection";
import type { LocalFileRow } from "../../sources/files/localFileRows";
import { byNewest, withCuts } from "../../sources/rows/cuts";
import { mediaPackageToReadyItem } from "../../sources/rows/readyItems";
import { isFileOnAirAtom, shownSourceAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";
import { mediaPackageQueueAtom } from "../../stores/uploadQueueState";

export interface ChannelFileRow extends LocalFileRow {
  retry?(): void;
}

/**
 * Empty in the other buffer modes. With DRM on, a channel without it can't be chosen. It stays listed, also with DRM
 * enforced: it takes one of the few places until it is removed.
 */
export const channelFileRowsAtom = atom((get): ChannelFileRow[] => {
  if (!get(isChannelModeAtom)) return [];
  const shown = get(shownSourceAtom)?.damFile?.assetId;
  const context = get(mediaPackageRowContextAtom);
  const isDrmOn = get(drmActiveAtom);
  const isOnAir = get(isFileOnAirAtom);
  const rows = get(mediaPackageQueueAtom).map((entry): ChannelFileRow => {
    const item = mediaPackageToReadyItem(entry, context);
    const isCurrent = item.id === shown;
    const drmMismatch = isDrmOn && !isCurrent && !item.isDrm && item.status !== "failed";
    const disabledReason = get(drmEnforcedAtom) ? UPLOADED_WITHOUT_DRM_TEXT : TURN_OFF_DRM_TEXT;
    const blocked = drmMismatch && { selectable: false, disabledReason };
    const playing = isCurrent && item.status === "ready" && isOnAir(item.id) && { facts: ["Now playing"] };
    return {
      item: { ...item, ...playing, ...blocked },
      isCurrent,
      select() {
        if (isCurrent && keepOnAir()) return;
        const { id: channelId, name: fileName } = item;
        mixpanelService.track(MixpanelEvent.DesktopMediaPackageSelectFile, { channelId, fileName });
        void selectChannelFile(item);
      },
      remove: () => removeChannelFile(item),
      retry: () => void retryChannelFile(item),
    };
  });
  return withCuts(rows).sort((a, b) => byNewest(a.item, b.item));
});

/** Also when the service holds channels that this page has not listed yet. */
export const hasChannelFilesAtom = atom(
  (get) =>
    get(isChannelModeAtom) &&
    ((get(mediaPackageChannelCountAtom) ?? 0) > 0 || get(mediaPackageQueueAtom).length > 0),
);
