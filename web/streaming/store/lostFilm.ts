import { sharedStore } from "../../stores/sharedStore";
import { playbackStateAtom, streamingFilePathAtom } from "./streamingState";

/** The engine plays its film on while the connection may come back, for nobody. */
let lost: { filePath: string | null; position: number } | null = null;

export function noteLostFilm(): void {
  const { isPlaying, currentTime } = sharedStore.get(playbackStateAtom) ?? {};
  if (isPlaying && currentTime !== undefined)
    lost ??= { filePath: sharedStore.get(streamingFilePathAtom), position: currentTime };
}

/** Viewers have it again, or get the next presentation. */
export function forgetLostFilm(): void {
  lost = null;
}

/** Where viewers lost the film that the engine holds, in seconds. */
export const lostFilmPosition = (): number | undefined =>
  lost?.filePath === sharedStore.get(streamingFilePathAtom) ? lost?.position : undefined;
