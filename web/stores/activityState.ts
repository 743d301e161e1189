import type { StreamingStatus } from "../../src/shared/streamingStatus";
import { browserStorage, type PageStorage, tabStorage } from "../platform/browserStorage";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import type { PipelineName, SelectedSource } from "./selectedSource";
import { atom } from "./sharedStore";
import { ConnectionStatus, StreamMode } from "./vocabulary";

/*
 * What this page is in the middle of. The features that do the work write these;
 * they lie here because reload, update and sign-out must know without importing a feature.
 */

/** As what the service lists it. */
export const STREAM_MODE_OF: Record<PipelineName, StreamMode> = {
  engine: StreamMode.WebRTC,
  browser: StreamMode.WebRTC,
  screenshare: StreamMode.BufferedScreenshare,
  detached: StreamMode.BufferedScreenshare,
  buffered: StreamMode.DAM,
  scene: StreamMode.Miris,
};

/**
 * The room in which this page counts as presenting. Usually it holds the seat there, which `web/streaming/seat/ownSeat`
 * knows; but another page of the same person may present a file in it.
 */
export interface HeldRoom {
  roomId: string;
  pipeline: PipelineName;
  /** What viewers see. A capture that was picked in a meeting was never selected here, and has none. */
  source?: SelectedSource;
  /** What they saw before, until the room has confirmed the switch to another file: then both are on air. */
  former?: SelectedSource;
  /** Another page of the same person holds the seat. */
  isElsewhere?: boolean;
  /** The upload was cut off with an earlier page. Nobody can finish it, so the seat isn't kept alive. */
  isUnfinished?: boolean;
  /** The desktop app has lost the gateway, and publishes into the room again once it has it back. */
  isGatewayAwaited?: boolean;
}

/** Written by `web/streaming`, which also stores what a reload needs, and emptied by sign-out. */
export const heldRoomAtom = atom<HeldRoom | null>(null);

/** Of what this page presents in any way but a buffered screenshare. */
export const publisherRoomIdAtom = atom((get) => {
  const held = get(heldRoomAtom);
  return held && held.pipeline !== "screenshare" ? held.roomId : null;
});
/** Of this page's buffered screenshare. */
export const screenshareRoomIdAtom = atom((get) => {
  const held = get(heldRoomAtom);
  return held?.pipeline === "screenshare" ? held.roomId : null;
});
/** The buffered file presented from this page. */
export const activeDamAssetIdAtom = atom((get) => get(heldRoomAtom)?.source?.damFile?.assetId ?? null);
/** @public */
export const meetingStreamDamTypeAtom = atom((get) => get(heldRoomAtom)?.source?.damFile?.damType ?? null);
/** `activeDamAssetIdAtom`, but null for an unfinished file. */
export const meetingDamAssetIdAtom = atom((get) =>
  get(heldRoomAtom)?.isUnfinished ? null : get(activeDamAssetIdAtom),
);
export const isMirisStreamingAtom = atom((get) => get(heldRoomAtom)?.pipeline === "scene");

/** The desktop engine's last status; empty in a browser. */
export const streamingStatusAtom = atom<Partial<StreamingStatus>>({});

export const isGatewayAwaitedAtom = atom((get) => get(heldRoomAtom)?.isGatewayAwaited === true);

export const isJanusPublishingAtom = atom(
  (get) => get(streamingStatusAtom).publishers?.janus === ConnectionStatus.Publishing,
);

/** A change of this page's presentation that is under way. */
export interface PresentationWork {
  id: symbol;
  phase: "starting" | "switching" | "stopping";
  /** What viewers are about to see; undefined until that is taken from the selection. */
  source?: SelectedSource | null;
  /** The engine hasn't reported the outcome in time: the presenter may press the button again. */
  isOverdue?: boolean;
}

/** In the order of their beginnings. Written by the streaming actions alone. */
export const workAtom = atom<readonly PresentationWork[]>([]);

/** The newest one is what the presenter asked for last. */
export const streamingLoadingDirectionAtom = atom(
  (get) => get(workAtom).findLast(({ isOverdue }) => !isOverdue)?.phase ?? null,
);
export const streamingLoadingAtom = atom((get) => {
  const direction = get(streamingLoadingDirectionAtom);
  return { isLoading: direction !== null, direction };
});
export const isStreamingLoadingAtom = atom((get) => get(streamingLoadingDirectionAtom) !== null);

/** The console's Start is pressed, and the page still checks whether it may present. */
export const isStartPendingAtom = atom(false);

const PUBLISHER_ROOM_KEY = "publisher-room-id";

/** The desktop app finds a publish left behind at its next launch; in a browser it ends with the tab. */
function roomStorage(): PageStorage {
  return getDesktopBridge() ? browserStorage : tabStorage;
}

export function getStoredPublisherRoomId(storage = roomStorage()): string | null {
  return storage.read(PUBLISHER_ROOM_KEY);
}

export function storePublisherRoomId(roomId: string | null): void {
  roomStorage().write(PUBLISHER_ROOM_KEY, roomId);
}
