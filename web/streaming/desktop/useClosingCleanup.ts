import { useEffect } from "react";
import { bridgeEvents } from "../../../src/shared/bridgeRoutes";
import { getDesktopBridge } from "../../platform/getDesktopBridge";

/** The desktop app doesn't quit until the page has finished its clean-up. */
export function useClosingCleanup(cleanUp?: () => Promise<void>): void {
  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge) return;
    const { webSocketSingleton } = bridge;
    const answer = async () => {
      try {
        await cleanUp?.();
      } finally {
        webSocketSingleton.sendCleanupDone();
      }
    };
    const listener = () => void answer();
    bridge.on(bridgeEvents.closingNotice, listener);
    webSocketSingleton.registerCleanupHandler();
    return () => {
      webSocketSingleton.unregisterCleanupHandler();
      bridge.removeListener(bridgeEvents.closingNotice, listener);
    };
  }, [cleanUp]);
}
