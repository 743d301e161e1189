import type { StreamingStatus } from "../../src/shared/streamingStatus";
import { browserStorage, tabStorage } from "../platform/browserStorage";
import { desktopBridge } from "../platform/desktopBridge";
import { atom } from "./sharedStore";
import { ConnectionStatus, type DamType } from "./vocabulary";

/*
 * What this page is in the middle of. The features that do the work write these;
 * they lie here because reload, update and sign-out must know without importing a feature.
 */

/** The room this page publishes into. */
export const publisherRoomIdAtom = atom<string | null>(null);

/** The desktop engine's last status; empty in a browser. */
export const streamingStatusAtom = atom<Partial<StreamingStatus>>({});

/** Set by the browser publisher while it starts or publishes. */
export const extraPresentingFlagAtom = atom(false);

export const isJanusPublishingAtom = atom(
  (get) => get(streamingStatusAtom).publishers?.janus === ConnectionStatus.Publishing,
);
export const isPublishingAtom = atom(
  (get) => get(publisherRoomIdAtom) !== null || get(isJanusPublishingAtom),
);
export const isPresentingAtom = atom((get) => get(isPublishingAtom) || get(extraPresentingFlagAtom));

export interface StreamingLoading {
  isLoading: boolean;
  direction: "starting" | "stopping" | "switching" | null;
}

export const streamingLoadingAtom = atom<StreamingLoading>({ isLoading: false, direction: null });
export const isStreamingLoadingAtom = atom((get) => get(streamingLoadingAtom).isLoading);

/** The buffered file presented from this page, and the one the meeting shows. */
export const activeDamAssetIdAtom = atom<string | null>(null);
export const meetingDamAssetIdAtom = atom<string | null>(null);
export const meetingStreamDamTypeAtom = atom<DamType | null>(null);

/** This page's buffered screenshare, which holds its room apart from the other ways of presenting. */
export const isScreensharingAtom = atom(false);
export const screenshareRoomIdAtom = atom<string | null>(null);
export const isMirisStreamingAtom = atom(false);

const PUBLISHER_ROOM_KEY = "publisher-room-id";

/** The desktop app finds a publish left behind at its next launch; in a browser it ends with the tab. */
function roomStorage() {
  return desktopBridge() ? browserStorage : tabStorage;
}

export function getStoredPublisherRoomId(): string | null {
  return roomStorage().read(PUBLISHER_ROOM_KEY);
}

export function storePublisherRoomId(roomId: string | null): void {
  roomStorage().write(PUBLISHER_ROOM_KEY, roomId);
}
