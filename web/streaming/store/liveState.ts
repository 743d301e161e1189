import {
  heldRoomAtom,
  isJanusPublishingAtom,
  publisherRoomIdAtom,
  streamingStatusAtom,
  workAtom,
} from "../../stores/activityState";
import { isOnAir, pipelineStatesAtom, shownSourceAtom } from "../../stores/presentation";
import { pipelineOf, selectedSourceAtom } from "../../stores/selectedSource";
import { atom } from "../../stores/sharedStore";
import { ConnectionStatus, isCaptureSourceType } from "../../stores/vocabulary";

/* Which pipeline is live. Whether anything is presented is answered by `web/stores/presentation`. */

const ENGINE_LIVE: readonly (ConnectionStatus | undefined)[] = [
  ConnectionStatus.Publishing,
  ConnectionStatus.Connecting,
  ConnectionStatus.Connected,
];

export const isBufferedLiveAtom = atom((get) => get(heldRoomAtom)?.pipeline === "buffered");

/** This page holds a room, or the engine still sends into one. */
export const isPublishingAtom = atom(
  (get) => get(publisherRoomIdAtom) !== null || get(isJanusPublishingAtom),
);

/** The browser itself presents a file or a capture. @public */
export const extraPresentingFlagAtom = atom((get) => {
  const state = get(pipelineStatesAtom).get("browser");
  return state !== undefined && isOnAir(get(state));
});

/** What the engine shows is about to take the place of a buffered screenshare. Stop ends both. */
export const whipToNativeSwitchingAtom = atom((get) => {
  if (get(heldRoomAtom)?.pipeline !== "screenshare") return false;
  const next = get(workAtom).find(({ phase }) => phase === "switching");
  const source = next?.source === undefined ? get(selectedSourceAtom) : next.source;
  return next !== undefined && source !== null && pipelineOf(source) === "engine";
});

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
