import { useEffect } from "react";
import { sharedStore, useAtomGetter, useAtomValue } from "../stores/sharedStore";
import {
  areBufferModesKnownAtom,
  fileBufferModeAtom,
  fileBufferModeOverrideAtom,
  screenshareBufferModeAtom,
  screenshareBufferModeOverrideAtom,
} from "./bufferState";

/** A presentation ends with the buffer modes it began with; what is changed meanwhile applies to the next one. */
export function useLockModesWhileLive(isLive: boolean): void {
  // Until then the defaults stand in: a page that is reloaded during a presentation would freeze those.
  const isLocked = useAtomValue(areBufferModesKnownAtom) && isLive;
  const getFileMode = useAtomGetter(fileBufferModeAtom);
  const getScreenshareMode = useAtomGetter(screenshareBufferModeAtom);
  useEffect(() => {
    if (!isLocked) return;
    // Each mode in effect is the override, where one is set already.
    sharedStore.set(fileBufferModeOverrideAtom, getFileMode());
    sharedStore.set(screenshareBufferModeOverrideAtom, getScreenshareMode());
    return () => {
      sharedStore.set(fileBufferModeOverrideAtom, null);
      sharedStore.set(screenshareBufferModeOverrideAtom, null);
    };
  }, [isLocked, getFileMode, getScreenshareMode]);
}
