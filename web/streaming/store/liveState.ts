import { heldRoomAtom, streamingStatusAtom } from "../../stores/activityState";
import { shownSourceAtom } from "../../stores/presentation";
import { atom } from "../../stores/sharedStore";
import { ConnectionStatus, isCaptureSourceType } from "../../stores/vocabulary";

/* Which pipeline is live. Whether anything is presented is answered by `web/stores/presentation`. */

const ENGINE_LIVE: readonly (ConnectionStatus | undefined)[] = [
  ConnectionStatus.Publishing,
  ConnectionStatus.Connecting,
  ConnectionStatus.Connected,
];

export const isBufferedLiveAtom = atom((get) => get(heldRoomAtom)?.pipeline === "buffered");

/** The engine's own account: it publishes, or is connecting to the gateway. */
const isEngineConnectedAtom = atom((get) => ENGINE_LIVE.includes(get(streamingStatusAtom).publishers?.janus));

/**
 * The engine publishes, or is about to: this holds as long as the room is the engine's. After a lost gateway
 * the desktop app publishes again by itself, and until then the presenter must be able to stop it.
 */
export const isNativePublishActiveAtom = atom(
  (get) => get(isEngineConnectedAtom) || get(heldRoomAtom)?.pipeline === "engine",
);

/** The engine sends what it captures of the screen, which the system can forbid meanwhile. */
export const isScreenCapturedAtom = atom((get) => {
  const type = get(shownSourceAtom)?.type;
  return get(isNativePublishActiveAtom) && isCaptureSourceType(type);
});
