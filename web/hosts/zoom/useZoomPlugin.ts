import { useEffect, useState } from "react";
import { detectPlatform, Platform } from "../../platform/platform";

/** Whether the page runs in the Zoom client. False during the first render. */
export function useZoomPlugin(): { isZoomPlugin: boolean } {
  const [isZoomPlugin, setIsZoomPlugin] = useState(false);
  useEffect(() => setIsZoomPlugin(detectPlatform() === Platform.ZOOM), []);
  return { isZoomPlugin };
}
