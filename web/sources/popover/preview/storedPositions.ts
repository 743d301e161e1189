import { isSameStorageKey } from "../../../lib/fileNames";
import { browserStorage } from "../../../platform/browserStorage";
import { filmPosition, latestFilmAtom } from "../../../playback/publisher/presentedFilm";
import { filePositions } from "../../../publishing/filePlayer/filePositions";
import { heldRoomAtom } from "../../../stores/activityState";
import { isOtherCut, type SelectedDamFile } from "../../../stores/selectedSource";
import { type Getter, sharedStore } from "../../../stores/sharedStore";
import { uploadQueueAtom } from "../../../stores/uploadQueueState";
import { LEFT_FILM_KEY } from "../../../stores/vocabulary";
import { isStoppedByHandAtom } from "../../../streaming/store/streamingState";

/** By storage key. */
const last = new Map<string, { film: SelectedDamFile; position: number }>();

/** Where the preview of each stored film stands, in seconds: the next start begins there. */
export const storedPositions = {
  get(film: SelectedDamFile): number {
    const known = last.get(film.assetId);
    // A cloud film keeps its key when its next cut is prepared.
    return known && !isOtherCut(known.film, film) ? known.position : 0;
  },
  set: (film: SelectedDamFile, position: number) => void last.set(film.assetId, { film, position }),
};

/** An upload of this page still has its file. */
export function pickedFileOf(get: Getter, assetId: string | undefined): File | undefined {
  const item = get(uploadQueueAtom).find((one) => isSameStorageKey(assetId, one.id));
  return item?.file instanceof File ? item.file : undefined;
}

function positionInRoom(roomId: string): number {
  const film = sharedStore.get(latestFilmAtom);
  const position = film?.roomId === roomId ? filmPosition(film) : 0;
  // A film that has reached its end begins anew.
  return position < (film?.duration || Infinity) ? position : 0;
}

let presented = sharedStore.get(heldRoomAtom);
sharedStore.sub(heldRoomAtom, () => {
  const ended = presented;
  presented = sharedStore.get(heldRoomAtom);
  const film = ended?.source?.damFile;
  if (!film || film.assetId === presented?.source?.damFile?.assetId) return;
  // Stop rewinds the film, and so does a change to another one. After a loss, the next start goes on where the room stood.
  const isLost = presented === null && !sharedStore.get(isStoppedByHandAtom);
  const position = isLost ? positionInRoom(ended.roomId) : 0;
  storedPositions.set(film, position);
  const file = pickedFileOf(sharedStore.get, film.assetId);
  if (file) filePositions.set(file, position);
});

// Whoever left a meeting with the film on air comes back in another tab, and perhaps after the seat has lapsed.
const left = browserStorage.read(LEFT_FILM_KEY);
browserStorage.write(LEFT_FILM_KEY, null);
if (left) {
  const { film, position } = JSON.parse(left);
  storedPositions.set(film, position);
}
window.addEventListener("pagehide", () => {
  const film = presented?.source?.damFile;
  if (!presented || !film) return;
  const { assetId, damType, createdAt } = film;
  const position = positionInRoom(presented.roomId);
  browserStorage.write(LEFT_FILM_KEY, JSON.stringify({ film: { assetId, damType, createdAt }, position }));
});
