const WINDOW_PARAMS = ["start", "end"] as const;
const CHILD_PLAYLIST = /[^\s"]+\.m3u8(?:\?[^\s"]*)?(?=[\s"]|$)/g;

/**
 * Prepares a playlist for hls.js. Declared codecs go, so that it probes the media itself; so do discontinuity
 * tags. A time window in the playlist's URL is passed on to its child playlists, and stays live while it is open.
 */
export function rewritePlaylist(playlist: string, url: string, pageUrl = window.location.href): string {
  const text = playlist
    .replace(/^#EXT-X-STREAM-INF:.*$/gm, (line) => line.replace(/,CODECS="[^"]*"|(?<=:)CODECS="[^"]*",?/, ""))
    .replace(/^#EXT-X-DISCONTINUITY(?:\r?\n|$)/gm, "");
  if (!URL.canParse(url, pageUrl)) {
    console.warn("[HlsLoader] unparseable manifest URL");
    return text;
  }
  const query = new URL(url, pageUrl).searchParams;
  if (!query.has("start") && !query.has("end")) return text;
  const windowed = text.replace(CHILD_PLAYLIST, (child) => withWindow(child, query));
  return query.has("end") ? windowed : windowed.replace(/^#EXT-X-ENDLIST[ \t]*(?:\r?\n|$)/gm, "");
}

/** Gives a child playlist's URL the time window of its parent. */
export function withWindow(child: string, parentQuery: URLSearchParams): string {
  const own = new URLSearchParams(child.split("?")[1]);
  return WINDOW_PARAMS.reduce((url, name) => {
    const value = parentQuery.get(name);
    if (value === null || own.has(name)) return url;
    return `${url}${url.includes("?") ? "&" : "?"}${name}=${encodeURIComponent(value)}`;
  }, child);
}
