import { useEffect, useState } from "react";
import { playbackAuthHeaders } from "../../../api/playbackAuth";
import { parseSpriteVtt, type SpriteEntry } from "./spriteVtt";

async function loadSprites(url: string, signal: AbortSignal): Promise<SpriteEntry[]> {
  const response = await fetch(url, { credentials: "include", headers: playbackAuthHeaders(url), signal });
  if (!response.ok) throw new Error(`Failed to load VTT: ${response.status}`);
  return parseSpriteVtt(await response.text());
}

const NONE: SpriteEntry[] = [];

/** The index of a sprite sheet with a file's thumbnails; empty until it is loaded. */
export function useThumbnailSprites(vttUrl?: string | null): readonly SpriteEntry[] {
  const [entries, setEntries] = useState(NONE);

  useEffect(() => {
    setEntries(NONE);
    if (!vttUrl) return;
    const loading = new AbortController();
    loadSprites(vttUrl, loading.signal).then(
      (loaded) => loading.signal.aborted || setEntries(loaded),
      () => {},
    );
    return () => loading.abort();
  }, [vttUrl]);

  return entries;
}
