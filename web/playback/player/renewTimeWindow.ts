import type Hls from "hls.js";
import { withWindow } from "./loader/rewritePlaylist";

/** Gives the playlists that a player reloads the time window of their master playlist's renewed URL. */
export function renewTimeWindow(hls: Hls, url: string): void {
  const { searchParams } = new URL(url, window.location.href);
  for (const { url: urls } of hls.levels) {
    for (const [index, held] of urls.entries()) urls[index] = withWindow(held, searchParams);
  }
  for (const track of hls.allAudioTracks) track.url = withWindow(track.url, searchParams);
}
