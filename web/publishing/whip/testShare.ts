import { sharedStore } from "../../stores/sharedStore";
import type { Own } from "../ownPresentation";
import { ownShareAtom } from "./screenshareState";

const EMPTY = { getTracks: () => [], getVideoTracks: () => [], getAudioTracks: () => [] };

/** For tests: the page's own capture, or none without a phase. */
export function setTestShare(phase?: Own["phase"], capture: object = EMPTY): void {
  const source = { capture: capture as MediaStream };
  const own: Own | undefined = phase && { source, phase, isSeen: phase === "live" };
  sharedStore.set(ownShareAtom, { first: own, latest: own });
}
