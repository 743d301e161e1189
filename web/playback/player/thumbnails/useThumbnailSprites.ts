import { useCallback, useEffect, useState } from "react";
import { playbackAuthHeaders } from "../../../api/playbackAuth";
import { errorMessage } from "../../../lib/errorMessage";
import { parseSpriteVtt, type SpriteEntry } from "./spriteVtt";

interface SpriteState {
  entries: SpriteEntry[];
  isLoading: boolean;
  error: string | null;
}

const EMPTY: SpriteState = { entries: [], isLoading: false, error: null };

async function loadSprites(url: string, signal: AbortSignal): Promise<SpriteEntry[]> {
  const response = await fetch(url, { credentials: "include", headers: playbackAuthHeaders(url), signal });
  if (!response.ok) throw new Error(`Failed to load VTT: ${response.status}`);
  return parseSpriteVtt(await response.text());
}

/** The index of a sprite sheet with a file's thumbnails. */
export function useThumbnailSprites(vttUrl?: string | null) {
  const [state, setState] = useState(EMPTY);

  useEffect(() => {
    setState(vttUrl ? { ...EMPTY, isLoading: true } : EMPTY);
    if (!vttUrl) return;
    const loading = new AbortController();
    loadSprites(vttUrl, loading.signal).then(
      (entries) => {
        if (!loading.signal.aborted) setState({ ...EMPTY, entries });
      },
      (error: unknown) => {
        if (loading.signal.aborted) return;
        setState({ ...EMPTY, error: errorMessage(error) });
      },
    );
    return () => loading.abort();
  }, [vttUrl]);

  const { entries } = state;
  const getEntryForTime = useCallback(
    (time: number) => entries.find(({ startTime, endTime }) => startTime <= time && time < endTime),
    [entries],
  );
  return { ...state, getEntryForTime, hasSprites: entries.length > 0 };
}
