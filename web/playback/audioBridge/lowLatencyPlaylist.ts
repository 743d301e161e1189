export interface LowLatencySegment {
  /** Its media sequence number. */
  msn: number;
  /** Absent while the segment is still being written. */
  uri?: string;
  /** Its program date-time, in Unix milliseconds. */
  pdtMs?: number;
  parts: string[];
}

export interface LowLatencyPlaylist {
  initUri?: string;
  segments: LowLatencySegment[];
}

export interface ClearAudioFetch {
  uri: string;
  msn: number;
  /** The first sample is the segment's first. */
  segmentStart: boolean;
}

/** What was fetched already. */
export interface FetchProgress {
  uris: Set<string>;
  msns: Set<number>;
  lastMsn: number;
  started: boolean;
}

export interface BlockingPosition {
  msn: number;
  part: number;
}

const uriAttribute = (line: string) => /\bURI="([^"]*)"/.exec(line)?.[1];

export function parseLowLatencyPlaylist(text: string): LowLatencyPlaylist {
  const playlist: LowLatencyPlaylist = { segments: [] };
  let msn = 0;
  let pdtMs: number | undefined;
  let parts: string[] = [];
  let isGap = false;
  for (const line of text.split("\n").map((each) => each.trim())) {
    const value = line.slice(line.indexOf(":") + 1);
    if (line.startsWith("#EXT-X-MEDIA-SEQUENCE:")) msn = Number.parseInt(value, 10) || 0;
    else if (line === "#EXT-X-GAP") isGap = true;
    else if (line.startsWith("#EXT-X-MAP:")) playlist.initUri = uriAttribute(line);
    else if (line.startsWith("#EXT-X-PROGRAM-DATE-TIME:")) pdtMs = Date.parse(value) || undefined;
    else if (line.startsWith("#EXT-X-PART:")) parts.push(uriAttribute(line) ?? "");
    else if (line && !line.startsWith("#")) {
      if (!isGap) playlist.segments.push({ msn, uri: line, pdtMs, parts: parts.filter(Boolean) });
      msn += 1;
      pdtMs = undefined;
      parts = [];
      isGap = false;
    }
  }
  const openParts = parts.filter(Boolean);
  if (openParts.length > 0) playlist.segments.push({ msn, pdtMs, parts: openParts });
  return playlist;
}

/** Returns what to fetch next, in order. A new listener starts with the last `depth` pieces. */
export function selectClearAudioFetches(
  { segments }: LowLatencyPlaylist,
  progress: FetchProgress,
  depth = 2,
): ClearAudioFetch[] {
  const candidates = segments.flatMap(({ msn, uri, parts }) => {
    const pieces = parts.length > 0 ? parts : uri ? [uri] : [];
    return pieces.map((piece, index) => ({
      uri: piece,
      msn,
      segmentStart: index === 0,
      isWhole: parts.length === 0,
    }));
  });
  const wanted = progress.started
    ? candidates.filter(
        ({ uri, msn, isWhole }) =>
          !progress.uris.has(uri) && !(isWhole && progress.msns.has(msn)) && msn >= progress.lastMsn,
      )
    : candidates.slice(-depth);
  return wanted.map(({ uri, msn, segmentStart }) => ({ uri, msn, segmentStart }));
}

/** Returns the part after the playlist's end, for which the server can hold the next request. */
export function nextBlockingPosition({ segments }: LowLatencyPlaylist): BlockingPosition | undefined {
  const last = segments.at(-1);
  if (!last) return undefined;
  return last.uri ? { msn: last.msn + 1, part: 0 } : { msn: last.msn, part: last.parts.length };
}

/** Returns the URL of the clear audio beside a FairPlay playlist, or null for any other manifest. */
export function clearAudioPlaylistUrl(manifestUrl: string): string | null {
  const folder = /^([^?#]*\/drm-hls\/[^/?#]+\/)fp-index\.m3u8(?:[?#]|$)/.exec(manifestUrl)?.[1];
  return folder ? `${folder}au-index.m3u8` : null;
}
