import { useQuery } from "@tanstack/react-query";
import { playbackAuthHeaders } from "../../../api/playbackAuth";

const POLL_INTERVAL_MS = 5000;

export interface ThumbnailEntry {
  /** Its start, in seconds. */
  time: number;
  duration: number;
  url: string;
}

interface ThumbnailPlaylist {
  entries: ThumbnailEntry[];
  isComplete: boolean;
}

const NO_THUMBNAILS: ThumbnailPlaylist = { entries: [], isComplete: false };

export function parseThumbnailPlaylist(text: string, baseUrl: string): ThumbnailPlaylist {
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const entries: ThumbnailEntry[] = [];
  let nextStart = 0;
  for (const [index, line] of lines.entries()) {
    const [, seconds, attributes = ""] = /^#EXTINF:([\d.]+)(?:,(.*))?$/.exec(line) ?? [];
    const uri = lines[index + 1];
    if (!seconds || !uri || uri.startsWith("#")) continue;
    const time = Number(/\bst=([\d.]+)/.exec(attributes)?.[1] ?? nextStart);
    entries.push({ time, duration: Number(seconds), url: new URL(uri, baseUrl).href });
    nextStart = time + Number(seconds);
  }
  return { entries, isComplete: lines.includes("#EXT-X-ENDLIST") };
}

/** In a gap between two entries, the one that starts nearest. */
export function entryForTime(entries: readonly ThumbnailEntry[], seconds: number): ThumbnailEntry | null {
  const [first, last] = [entries[0], entries.at(-1)];
  const covering = entries.findLast(({ time, duration }) => time <= seconds && seconds < time + duration);
  if (covering) return covering;
  if (!first || !last || seconds < first.time || seconds >= last.time + last.duration) return null;
  const distance = ({ time }: ThumbnailEntry) => Math.abs(time - seconds);
  return entries.reduce((nearest, entry) => (distance(entry) < distance(nearest) ? entry : nearest));
}

async function fetchThumbnailPlaylist(url: string): Promise<ThumbnailPlaylist> {
  const response = await fetch(url, {
    cache: "no-cache",
    credentials: "include",
    headers: playbackAuthHeaders(url),
  });
  if (!response.ok) throw new Error(`thumbnails.m3u8 fetch failed: ${response.status}`);
  return parseThumbnailPlaylist(await response.text(), new URL(url, window.location.href).href);
}

/** Polls a file's thumbnails while it is being uploaded. */
export function useThumbnailPlaylist(url: string | undefined) {
  const { data = NO_THUMBNAILS } = useQuery({
    queryKey: ["thumbnailPlaylist", url],
    queryFn: () => fetchThumbnailPlaylist(url ?? ""),
    enabled: Boolean(url),
    refetchInterval: ({ state }) => (state.data?.isComplete ? false : POLL_INTERVAL_MS),
    // The seek bar mounts anew whenever the controls come back.
    staleTime: ({ state }) => (state.data?.isComplete ? Number.POSITIVE_INFINITY : POLL_INTERVAL_MS),
    retry: false,
    refetchOnWindowFocus: false,
    refetchOnReconnect: false,
  });
  return {
    ...data,
    hasThumbnails: data.entries.length > 0,
    getEntryForTime: (seconds: number) => entryForTime(data.entries, seconds),
  };
}
