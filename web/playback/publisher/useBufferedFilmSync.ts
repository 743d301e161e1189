import { useCallback } from "react";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { recordMatchesFilePath } from "./fileIdentity";
import { filmPosition, presentedFilmAtom } from "./presentedFilm";
import type { PublisherPlayer } from "./publisherPlaybackSync";
import { usePublisherPlaybackSync } from "./usePublisherPlaybackSync";

/** Null also while another page of the presenter holds the seat: that page acknowledges. */
const acknowledgedRoomIdAtom = atom((get) =>
  get(heldRoomAtom)?.isElsewhere ? null : get(publisherRoomIdAtom),
);

const presentedFilm = () => sharedStore.get(presentedFilmAtom);

/** Stands wherever the room does: viewers load the film from storage, and its upload follows the room by itself. */
const ROOM_AS_PLAYER: PublisherPlayer = {
  pipe: "hls",
  getLocal() {
    const film = presentedFilm();
    return film && { isPlaying: film.state === "playing", currentTime: filmPosition(film), loop: film.loop };
  },
  apply() {},
  // Without a duration: while the film is uploaded, this page knows no more of it than the service.
  getReport: () => ({ reportedPos: filmPosition(presentedFilm()) }),
  periodicAckMs: null,
};

/** Acknowledges each record of the buffered film that this page presents, also without a player for it. Null for none. */
export function useBufferedFilmSync(assetId: string | null): void {
  const isForSource = useCallback(
    (record: PlaybackRecord) => recordMatchesFilePath(record, assetId),
    [assetId],
  );
  const roomId = useAtomValue(acknowledgedRoomIdAtom);
  usePublisherPlaybackSync({ ...ROOM_AS_PLAYER, roomId, enabled: assetId !== null, isForSource });
}
