import type { PlaybackRecord } from "../../realtime/events/playback";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { atom, followAtom, sharedStore } from "../../stores/sharedStore";
import { recordPositionAt } from "../sync/playbackRecord";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { serverNow } from "../sync/serverClock";

/** The playback record of the room that this page presents in, or presented in last. */
export const latestFilmAtom = atom<PlaybackRecord | null>(null);

/**
 * The playback record of the film that this page presents. The page may have no player for it, or one that viewers don't
 * follow: only the record tells where they are, and whether the film plays.
 */
export const presentedFilmAtom = atom((get) => {
  const film = get(latestFilmAtom);
  return film?.roomId === get(publisherRoomIdAtom) ? film : null;
});

/** Where viewers are now, in seconds. */
export const filmPosition = (film: PlaybackRecord | null): number =>
  film ? recordPositionAt(film, serverNow()) : 0;

/** Viewers have lost it then, in this computer's time. */
export function endFilmAt(ms: number): void {
  const film = sharedStore.get(latestFilmAtom);
  if (!film) return;
  const anchorPos = recordPositionAt(film, serverNow() + ms - Date.now());
  sharedStore.set(latestFilmAtom, { ...film, state: "paused", anchorPos });
}

let endWatch = () => {};
followAtom(publisherRoomIdAtom, (roomId) => {
  endWatch();
  endWatch = () => {};
  if (!roomId) return;
  const channel = getPlaybackRecordChannel();
  const show = () => sharedStore.set(latestFilmAtom, channel.get(roomId));
  const unsubscribe = channel.store(roomId).subscribe(show, show);
  const unwatch = channel.watch(roomId);
  endWatch = () => {
    unsubscribe();
    unwatch();
  };
  show();
});
