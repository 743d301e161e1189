import { useEffect, useEffectEvent } from "react";
import { detectPlatform, Platform } from "../../platform/platform";
import { getZoomRunningContext } from "../../platform/zoomSdk";

const MIN_RESIZE_PX = 5;
const CHECK_DELAY_MS = 500;

interface CollaborationCheck {
  onContextCheck: (inCollaborate: boolean) => void;
  /** Otherwise the context is also asked for shortly after the start. */
  skipInitialCheck?: boolean;
  /** The app has asked for the change itself. */
  isChangeAwaited?: boolean;
}

/**
 * Zoom resizes the app when collaborate mode starts or ends; whoever caused the change gets no other sign, and
 * a guest never does. The new size may come before the new context does, so each resize is followed by a second
 * look, and a change that is awaited is also asked for.
 */
export function useZoomCollaborationContext({
  onContextCheck,
  skipInitialCheck = false,
  isChangeAwaited = false,
}: CollaborationCheck): void {
  const report = useEffectEvent(onContextCheck);
  const check = useEffectEvent(async (signal: AbortSignal, known?: boolean): Promise<boolean | undefined> => {
    try {
      const isIn = (await getZoomRunningContext()).context === "inCollaborate";
      if (!signal.aborted && isIn !== known) report(isIn);
      return isIn;
    } catch {
      return undefined; // The next resize asks again.
    }
  });

  useEffect(() => {
    if (detectPlatform() !== Platform.ZOOM) return;
    const mounted = new AbortController();
    const { signal } = mounted;
    let { innerWidth: width, innerHeight: height } = window;
    const checkAfterResize = () => {
      const change = Math.max(Math.abs(window.innerWidth - width), Math.abs(window.innerHeight - height));
      if (change < MIN_RESIZE_PX) return;
      ({ innerWidth: width, innerHeight: height } = window);
      void check(signal).then((isIn) =>
        setTimeout(() => signal.aborted || check(signal, isIn), CHECK_DELAY_MS),
      );
    };
    window.addEventListener("resize", checkAfterResize, { signal });
    const initialCheck = skipInitialCheck ? undefined : setTimeout(() => void check(signal), CHECK_DELAY_MS);
    return () => {
      clearTimeout(initialCheck);
      mounted.abort();
    };
  }, [skipInitialCheck]);

  useEffect(() => {
    if (!isChangeAwaited) return;
    const awaiting = new AbortController();
    const timer = setInterval(() => void check(awaiting.signal), CHECK_DELAY_MS);
    return () => {
      clearInterval(timer);
      awaiting.abort();
    };
  }, [isChangeAwaited]);
}
