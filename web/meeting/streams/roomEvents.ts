/** The next video of a presenter who goes on is there long before, or never comes. */
export const NEXT_VIDEO_MS = 10_000;

/** Window events from the stream list to the players. */
interface RoomEvents {
  /** A presentation has ended, or has started or been listed: each counts as a new reason to try its room. */
  "janus-room-liveness": { closedRoomId?: string; openedRoomId?: string };
  /** The stage's presentation has ended. `goesOn` when its presenter shows something else in its place. */
  "presentation-over": {
    presenterId: string;
    goesOn: boolean;
    /** It can be the late notice of the presentation before, and this one may go on. */
    isInDoubt?: boolean;
  };
  /** Its presenter shows a film in place of the live video. */
  "force-disconnect-janus": { roomId: string };
  "resubscribe-janus": { roomId: string };
  "watch-refused": { roomId: string };
  /** The event channel is back after an interruption, and the list of streams is current again. */
  "channel-restored": null;
}

export function tellRoomEvent<Name extends keyof RoomEvents>(name: Name, detail: RoomEvents[Name]): void {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

export function onRoomEvent<Name extends keyof RoomEvents>(
  name: Name,
  signal: AbortSignal,
  handle: (detail: RoomEvents[Name]) => void,
): void {
  window.addEventListener(name, (event) => handle((event as CustomEvent<RoomEvents[Name]>).detail), {
    signal,
  });
}
