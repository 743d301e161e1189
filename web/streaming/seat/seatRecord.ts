import { isSameStorageKey } from "../../lib/fileNames";
import { STREAM_MODE_OF } from "../../stores/activityState";
import type { PipelineName, SelectedSource } from "../../stores/selectedSource";
import { StreamMode } from "../../stores/vocabulary";

/** What the service's list says of a presentation. */
export interface ListedSource {
  streamType?: StreamMode;
  /** Of a file or scene. */
  assetId?: string | null;
}

export const listedSourceOf = (pipeline: PipelineName, source: SelectedSource | undefined): ListedSource => ({
  streamType: STREAM_MODE_OF[pipeline],
  assetId: source?.damFile?.assetId ?? source?.mirisAssetUuid?.trim(),
});

/** The account's own entry in the list. */
export interface ListedPresentation extends ListedSource {
  roomId: string;
}

/** What the next page of this tab, or the next launch, has to know. */
export interface StoredSeat {
  roomId: string;
  /** The one that is shown; a second while the service hasn't confirmed a switch to it. */
  sources: ListedSource[];
  /** Over which the presentation was announced, or its heartbeat sent; the newest last. */
  connections: string[];
  /** Somebody has come to see it. */
  isAttended?: boolean;
  /** Stop is to leave nothing selected. */
  isChoiceDue?: boolean;
  /** It has ended, and its seat is not known to be free. */
  isStopped?: boolean;
  /** Of the meeting's page, but for the desktop app: only there may the next page go on with it. */
  path?: string;
}

export interface SeatRecord extends Readonly<StoredSeat> {
  readonly pipeline: PipelineName;
  /** The service had heard nothing of this page for too long by then, as during a sleep, and has freed the seat. */
  lapsedAt?: number;
}

export const isSameKind = (one: ListedSource, other: ListedSource) =>
  (one.streamType ?? StreamMode.WebRTC) === (other.streamType ?? StreamMode.WebRTC);

export const isSameListedSource = (one: ListedSource, other: ListedSource = {}) => {
  const isOtherAsset = one.assetId && other.assetId && !isSameStorageKey(one.assetId, other.assetId);
  return isSameKind(one, other) && !isOtherAsset;
};

export const isListedAs = (
  { roomId, sources }: Pick<StoredSeat, "roomId" | "sources">,
  entry: ListedPresentation,
) => entry.roomId === roomId && sources.some((source) => isSameListedSource(source, entry));
