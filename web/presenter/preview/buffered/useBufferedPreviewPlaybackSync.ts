import { useCallback } from "react";
import { presentedFilmAtom } from "../../../playback/publisher/presentedFilm";
import { useBufferedFilmSync } from "../../../playback/publisher/useBufferedFilmSync";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { activeDamAssetIdAtom } from "../../../stores/activityState";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";

/** Acknowledges the records of the buffered film that the console presents, while the preview rests. */
export function useBufferedPreviewPlaybackSync() {
  useBufferedFilmSync(useAtomValue(activeDamAssetIdAtom));

  /** Tells the room that the film has been uploaded at that time. A seek reports it by itself. */
  const emitProgressive = useCallback(async (assetPos: number, localPos: number) => {
    const film = sharedStore.get(presentedFilmAtom);
    if (film) await getPlaybackRecordChannel().progressive(film.roomId, { assetPos, localPos });
  }, []);
  return { emitProgressive };
}
