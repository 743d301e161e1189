import { FileBufferMode } from "../../policy/bufferModes";
import { drmBlockReason, drmStateForUpload } from "../../policy/deliveryOptions";
import { TURN_OFF_DRM_TEXT, UPLOADED_WITHOUT_DRM_TEXT } from "../../policy/securityTexts";
import type { SelectedSource } from "../../stores/selectedSource";
import { byNewest, withCut } from "../rows/cuts";
import type { ReadyItem } from "../rows/readyItem";
import { isReadyItemId, readyItemAction, readySourceOf } from "../rows/readyItems";

export interface ReadyContext {
  isDrmOn: boolean;
  isDrmEnforced: boolean;
  isForensicOn: boolean;
  bufferMode: FileBufferMode;
  /** The buffered file that the meeting shows, by the meeting's word first and then by this page's. */
  presentedAssetIds: readonly (string | null)[];
  /** The browser file that is being presented. */
  presentingId: string | null;
  isPresentedWithDrm: boolean;
  selected: SelectedSource | null;
}

/** Splits all rows into the one that is playing and those that are ready. Of rows with one id, the first counts. */
export function mergeReadyItems(
  rows: readonly ReadyItem[],
  context: ReadyContext,
): { nowPlaying: ReadyItem | undefined; ready: ReadyItem[] } {
  const merged = rows
    .filter((row, index) => rows.findIndex((other) => isReadyItemId(other, row.id)) === index)
    .map((row) =>
      readyItemAction(row)
        ? { ...row, isDrm: drmStateForUpload(context.isDrmOn, row.drmProtected).isDrm }
        : row,
    );
  const playing = findNowPlaying(merged, context);
  const nowPlaying =
    playing && readyItemAction(playing) ? { ...playing, isDrm: context.isPresentedWithDrm } : playing;
  const ready = merged
    .filter((row) => !isReadyItemId(row, nowPlaying?.id) && isOfferedInMode(row, context))
    .map((row) => (context.isDrmOn ? underDrm(row, context.isDrmEnforced) : row))
    .sort(byNewest);
  const shown = nowPlaying ? [nowPlaying, ...ready] : ready;
  return {
    nowPlaying: nowPlaying && withCut(nowPlaying, shown),
    ready: ready.map((row) => withCut(row, shown)),
  };
}

function findNowPlaying(rows: ReadyItem[], { presentedAssetIds, presentingId, selected }: ReadyContext) {
  const listed =
    rows.find((row) => presentedAssetIds.some((id) => isReadyItemId(row, id))) ??
    rows.find((row) => row.source === "webrtc" && isReadyItemId(row, presentingId));
  const id = presentedAssetIds.find(Boolean);
  if (listed || !id || !selected?.damFile) return listed;
  // After a reload the presentation is known before its list is.
  return {
    id,
    name: selected.damFile.name || "Video file",
    thumbnailUrl: selected.thumbnailUrl,
    status: "ready",
    source: readySourceOf(selected.damFile.damType),
    selectable: true,
  } satisfies ReadyItem;
}

function isOfferedInMode({ source }: ReadyItem, { isForensicOn, bufferMode }: ReadyContext): boolean {
  if (isForensicOn) return source === "webrtc";
  if (bufferMode === FileBufferMode.MEDIAPACKAGE) return source !== "local" && source !== "webrtc";
  return source !== "mediapackage";
}

/** The row as it is offered while DRM is on. */
function underDrm(row: ReadyItem, isEnforced: boolean): ReadyItem {
  const action = readyItemAction(row);
  let reason = action && drmStateForUpload(true, row.drmProtected, action).disabledReason;
  if (row.source === "webrtc") reason = drmBlockReason(true, isEnforced);
  if (row.source === "mediapackage" && !row.isDrm) {
    // It takes one of the few places until it is removed.
    reason = isEnforced ? UPLOADED_WITHOUT_DRM_TEXT : TURN_OFF_DRM_TEXT;
  }
  return reason ? { ...row, selectable: false, disabledReason: reason, facts: undefined } : row;
}
