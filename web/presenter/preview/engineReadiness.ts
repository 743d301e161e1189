import { useEffect, useState } from "react";
import { streamingStatusAtom } from "../../stores/activityState";
import { shownSourceAtom } from "../../stores/presentation";
import { pipelineOf } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";

/** "missing": a virus scanner may have removed its file. */
export type EngineReadiness = "ready" | "awaited" | "missing";

const MISSING_AFTER_MS = 15_000;

/** Stored files, scenes and buffered shares do without the capture engine. */
export const isEngineAwaitedAtom = atom((get) => {
  const source = get(shownSourceAtom);
  const isNeeded = source === null || pipelineOf(source) === "engine";
  return isNeeded && !get(streamingStatusAtom).initialized;
});

export function useEngineReadiness(): EngineReadiness {
  const isAwaited = useAtomValue(isEngineAwaitedAtom);
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    if (!isAwaited) return setMissing(false);
    const timer = setTimeout(setMissing, MISSING_AFTER_MS, true);
    return () => clearTimeout(timer);
  }, [isAwaited]);
  if (!isAwaited) return "ready";
  return isMissing ? "missing" : "awaited";
}
