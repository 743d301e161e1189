import type { EnginePlayback, EngineSourceVideo, StreamingStatus } from "../../../src/shared/streamingStatus";
import { heldRoomAtom, storePublisherRoomId, streamingStatusAtom } from "../../stores/activityState";
import {
  isSameSource,
  type PipelineName,
  pipelineOf,
  type SelectedSource,
  selectedSourceAtom,
} from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { followEngine, nextSelection } from "./nextState";
import { serverUrlRecord, storeBufferedSource } from "./publisherRecords";
import { isHdrReinitInProgress, isModeSwitchInProgress } from "./streamingGuards";
import { isChoiceDueAtom, playbackStateAtom } from "./streamingState";
import { streamingStoreActions } from "./streamingStoreActions";

/*
 * The writers of the selected source and the held room. Other folders say in `../sources` and `../seat/heldRoom` what has
 * happened, and don't decide what is selected or presented.
 */

export const setSelectedSource = (source: SelectedSource | null): void =>
  sharedStore.set(selectedSourceAtom, source);

/** The held room shows another source. `former` is given until the room has confirmed that. */
export function setPresentedSource(source: SelectedSource | undefined, former?: SelectedSource): void {
  sharedStore.set(heldRoomAtom, (held) => held && { ...held, source, former, isUnfinished: undefined });
  storeBufferedSource(source?.damFile ?? null);
}

export function setPublisherRoomId(
  roomId: string | null,
  source?: SelectedSource,
  pipeline: PipelineName = source ? pipelineOf(source) : "engine",
): void {
  sharedStore.set(heldRoomAtom, roomId ? { roomId, pipeline, source } : null);
  // A buffered screenshare ends with its page: nobody looks for its room after a reload.
  storePublisherRoomId(pipeline === "screenshare" ? null : roomId);
  storeBufferedSource((roomId && source?.damFile) || null);
  if (roomId) return;
  streamingStoreActions.setPublisherServerRegion(null);
  serverUrlRecord.write(null);
}

export const setGatewayAwaited = (isGatewayAwaited: boolean): void =>
  sharedStore.set(heldRoomAtom, (held) => held && { ...held, isGatewayAwaited });

/** The page no longer counts as presenting in the room. */
export function forgetRoom(roomId: string): void {
  if (sharedStore.get(heldRoomAtom)?.roomId === roomId) setPublisherRoomId(null);
}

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
export function setStreamingStatus(given: StreamingStatus | null): void {
  const modeSwitch = isModeSwitchInProgress();
  const current = sharedStore.get(selectedSourceAtom);
  const formerType = sharedStore.get(streamingStatusAtom).source?.video?.type;
  const isFollowed = given && !modeSwitch && current?.type !== "dam";
  const { status, playback } = isFollowed ? splitPlayback(given) : { status: given ?? {} };
  if (playback) sharedStore.set(playbackStateAtom, playback);
  sharedStore.set(streamingStatusAtom, status);

  const video = status.source?.video;
  const presented = presentedByEngine();
  // A refused screen may stay selected beside what viewers see, and so does what the engine is about to show.
  const isAnother = current && presented && !isSameSource(current, presented);
  // So does a file that the engine couldn't open: Start tries it again. The engine still holds what it did before, and
  // when that changes, the presenter has picked something else.
  const isFileKept = current?.filePath && video?.type && video.type === formerType;
  const isNoneKept = !current && sharedStore.get(isChoiceDueAtom);
  const next =
    isAnother || isFileKept || isNoneKept ? current : nextSelection(current, status, selectionGuards());
  if (current && modeSwitch && status.source?.video?.type === "none") {
    console.info("[setStreamingStatus] blocked source clear (modeSwitchInProgress)", current.type);
  }
  if (current && !next) {
    console.info("[setStreamingStatus] clearing selectedSource (empty native source)", current.type);
  }
  sharedStore.set(selectedSourceAtom, next);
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
