import { ensurePlaybackCookie, playbackAuthHeaders, setActivePlaybackScope } from "../../api/playbackAuth";
import type { PlaybackScope } from "../../api/playbackScope";
import { normalizeFps } from "../../webrtc/frames/ptsTrailer";

/** Reads the frame rate that a film's playlist declares, for a page that doesn't play it; 0 when unknown. */
export async function readPlaylistFrameRate(
  url: string,
  scope: PlaybackScope,
  signal: AbortSignal,
): Promise<number> {
  setActivePlaybackScope(scope);
  await ensurePlaybackCookie({ targetUrl: url });
  const headers = playbackAuthHeaders(url);
  const response = await fetch(url, { credentials: "same-origin", headers, signal });
  const [, declared] = /FRAME-RATE=([\d.]+)/.exec(response.ok ? await response.text() : "") ?? [];
  return declared ? normalizeFps(Number(declared)) : 0;
}
