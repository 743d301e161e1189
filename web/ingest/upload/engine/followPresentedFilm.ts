import { combineEnds } from "../../../lib/combineEnds";
import { errorMessage } from "../../../lib/errorMessage";
import { presentedFilmAtom } from "../../../playback/publisher/presentedFilm";
import { getPlaybackRecordChannel } from "../../../playback/sync/playbackRecordChannel";
import { meetingDamAssetIdAtom } from "../../../stores/activityState";
import { progressiveSeekOf, SeekSupersededError } from "../../../stores/progressiveSeek";
import { atom, followAtom, sharedStore } from "../../../stores/sharedStore";

/** A film that this page presents while it uploads it. */
const growingFilmAtom = atom((get) => {
  const film = get(presentedFilmAtom);
  const upload = film && !film.sealed && progressiveSeekOf(get, film.assetId);
  return upload ? { film, upload } : null;
});

/**
 * Uploads next what the room begins with or has jumped to, and goes back to the start of a film that is no longer shown.
 * Returns the function that ends it.
 */
export const followPresentedFilm = () => combineEnds(followJumps(), followEnds());

const warnOf = (failure: string) => (error: unknown) => {
  if (!(error instanceof SeekSupersededError)) console.warn(failure, errorMessage(error));
};

function followEnds(): () => void {
  let shown: string | null = null;
  return followAtom(meetingDamAssetIdAtom, (assetId) => {
    progressiveSeekOf(sharedStore.get, shown)?.(0).catch(warnOf("[VideoPreview] stream-start seek failed:"));
    shown = assetId;
  });
}

function followJumps(): () => void {
  let followed: string | number | undefined;
  return followAtom(growingFilmAtom, async (growing) => {
    if (!growing) return;
    const { film, upload } = growing;
    // A frame step or a pause keeps the id of the seek before it, and must not restart the upload.
    const place = film.seekId ?? film.epoch;
    if (place === followed) return;
    followed = place;
    try {
      const { roomId, epoch, anchorPos } = film;
      await upload(anchorPos);
      const channel = getPlaybackRecordChannel();
      // Players see it in their playlist. This is for pages that were opened before an update.
      if (channel.get(roomId)?.epoch === epoch)
        await channel.progressive(roomId, { assetPos: anchorPos, localPos: anchorPos });
    } catch (error) {
      warnOf("[segmenter-record] seek failed:")(error);
    }
  });
}
