import { useEffect, useState } from "react";
import { combineEnds } from "../../lib/combineEnds";
import { listen } from "../../lib/listen";
import { PAUSED_FILM_LIMIT_MS } from "../../platform/keepScreenOn";
import { hostCapabilities } from "../../platform/platform";
import { damPlaybackStateAtom, webrtcFilePlaybackStateAtom } from "../../playback/sync/playbackState";
import type { ChannelConnection } from "../../realtime/eventChannel";
import { disconnectWebSocket, onEachConnection, serviceHeardAt } from "../../realtime/socket";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { activeStreamAtom } from "../streams/streamsState";

/** Longer than between two films of one review. */
const NOTHING_SHOWN_LIMIT_MS = 3 * 60_000;

/** How long the page may stay in the meeting unseen. Undefined while something plays: somebody may be listening. */
const unseenLimitAtom = atom((get) => {
  const shown = get(activeStreamAtom);
  if (!shown) return NOTHING_SHOWN_LIMIT_MS;
  // A scene has no sound.
  if (shown.streamType === StreamMode.Miris) return PAUSED_FILM_LIMIT_MS;
  const films = [get(damPlaybackStateAtom), get(webrtcFilePlaybackStateAtom)];
  const isPaused = films.some((film) => film?.roomId === shown.roomId && !film.isPlaying);
  return isPaused ? PAUSED_FILM_LIMIT_MS : undefined;
});

/** Firefox doesn't tell pages whether their video floats over other windows, and has no such property. */
const mayBeInPictureInPicture = () =>
  sharedStore.get(activeStreamAtom) !== undefined && document.pictureInPictureElement !== null;

function isNeededUnseen(): boolean {
  return (
    // What somebody presents, perhaps from another program, is shown in the meetings that they have open.
    sharedStore.get(meetingPermissionsAtom).canPresent ||
    // A meeting client closes its page by itself.
    hostCapabilities().isMeetingClient
  );
}

/**
 * A viewer's tab that nobody looks at may have been forgotten. It would show and play what the next client sees, and
 * keep a paused film on air. So it leaves the meeting after a while, and is back as soon as somebody looks. Whoever came
 * early has seen nothing yet, and waits for it. Returns the function that ends this.
 */
export function restWhileUnseen(onChange: (isResting: boolean) => void): () => void {
  let hasSeenSomething = false;
  let timer: ReturnType<typeof setInterval> | undefined;
  const leave = (isFloating: boolean) => {
    // After a sleep it can come before the browser tells that the page is visible.
    if (!document.hidden || isFloating || isNeededUnseen()) return;
    disconnectWebSocket();
    onChange(true);
  };
  const follow = () => {
    clearInterval(timer);
    hasSeenSomething ||= sharedStore.get(activeStreamAtom) !== undefined;
    if (!document.hidden) return onChange(false);
    const limitMs = sharedStore.get(unseenLimitAtom);
    if (hasSeenSomething && limitMs) timer = setInterval(() => leave(mayBeInPictureInPicture()), limitMs);
  };
  /** When the service last heard of this page before the connection was lost. */
  let awaySince = Infinity;
  // No timer runs while the computer sleeps, and what plays afterwards can be the next client's. So the page leaves also
  // where the browser doesn't tell whether its video floats.
  const leaveAfterSleep = ({ signal }: ChannelConnection) => {
    signal.addEventListener("abort", () => {
      awaySince = serviceHeardAt();
    });
    if (hasSeenSomething && Date.now() - awaySince >= NOTHING_SHOWN_LIMIT_MS)
      leave(Boolean(document.pictureInPictureElement));
  };
  return combineEnds(
    onEachConnection(leaveAfterSleep),
    followAtom(unseenLimitAtom, follow),
    listen(document, { visibilitychange: follow }),
    () => clearInterval(timer),
  );
}

/** Returns whether the page has left its meeting until somebody looks at it. */
export function useRestWhileUnseen(): boolean {
  const [isResting, setResting] = useState(false);
  useEffect(() => restWhileUnseen(setResting), []);
  return isResting;
}
