import { useEffect, useEffectEvent } from "react";
import { detectPlatform, Platform } from "../../platform/platform";
import { getZoomRunningContext } from "../../platform/zoomSdk";

const MIN_RESIZE_PX = 5;

/** Zoom resizes the app when collaborate mode starts or ends; whoever caused the change gets no other sign. */
export function useZoomCollaborationContext(onContextCheck: (inCollaborate: boolean) => void): void {
  const report = useEffectEvent(onContextCheck);

  useEffect(() => {
    if (detectPlatform() !== Platform.ZOOM) return;
    const mounted = new AbortController();
    const { signal } = mounted;
    let { innerWidth: width, innerHeight: height } = window;
    const checkAfterResize = () => {
      const change = Math.max(Math.abs(window.innerWidth - width), Math.abs(window.innerHeight - height));
      if (change < MIN_RESIZE_PX) return;
      ({ innerWidth: width, innerHeight: height } = window);
      getZoomRunningContext().then(
        ({ context }) => signal.aborted || report(context === "inCollaborate"),
        () => undefined, // The next resize asks again.
      );
    };
    window.addEventListener("resize", checkAfterResize, { signal });
    return () => mounted.abort();
  }, []);
}
