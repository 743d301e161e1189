import type { LivePublishEndReason } from "../../analytics/livePublishes";
import {
  heldRoomAtom,
  isMirisStreamingAtom,
  screenshareRoomIdAtom,
  streamingStatusAtom,
} from "../../stores/activityState";
import { type Atom, atom, sharedStore } from "../../stores/sharedStore";
import { ConnectionStatus } from "../../stores/vocabulary";

const ENGINE_LIVE: readonly (ConnectionStatus | undefined)[] = [
  ConnectionStatus.Publishing,
  ConnectionStatus.Connecting,
  ConnectionStatus.Connected,
];

/** The page's buffered screenshare is live, or about to be. */
export const isScreenshareLiveAtom = atom((get) => get(screenshareRoomIdAtom) !== null);
export const isBufferedLiveAtom = atom((get) => get(heldRoomAtom)?.pipeline === "buffered");

/** A presentation that the page starts by its own means. Stop, and whatever else ends a presentation, ends it too. */
export interface OwnPresentation {
  /** It presents, is about to, or still has to be taken off the air. */
  readonly isLiveAtom: Atom<boolean>;
  stop(endReason: LivePublishEndReason): Promise<unknown>;
}

export const ownPresentationsAtom = atom<readonly OwnPresentation[]>([]);

export const addOwnPresentation = (added: OwnPresentation): void =>
  sharedStore.set(ownPresentationsAtom, (known) => [...known, added]);

/** A pipeline that needs no engine holds the room. */
const isLiveBesideEngineAtom = atom(
  (get) =>
    get(isBufferedLiveAtom) ||
    get(isMirisStreamingAtom) ||
    get(ownPresentationsAtom).some(({ isLiveAtom }) => get(isLiveAtom)),
);

/** The engine's own account: it publishes, or is connecting to the gateway. */
export const isEngineConnectedAtom = atom((get) =>
  ENGINE_LIVE.includes(get(streamingStatusAtom).publishers?.janus),
);

/**
 * The engine publishes, or is about to. It is while the room is the engine's: after a lost gateway the desktop
 * app takes the publish up again by itself, and until then the presenter must be able to stop it.
 */
export const isNativePublishActiveAtom = atom(
  (get) => get(isEngineConnectedAtom) || get(heldRoomAtom)?.pipeline === "engine",
);

/** Some pipeline presents, or is about to. */
export const isLiveAtom = atom((get) => get(isNativePublishActiveAtom) || get(isLiveBesideEngineAtom));
