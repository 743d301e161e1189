import { useEffect } from "react";
import { bridgeEvents } from "../../src/shared/bridgeRoutes";
import type { ChannelListener } from "../../src/shared/desktopApi";
import { getDesktopBridge } from "../platform/getDesktopBridge";
import { createPublishTelemetryAdapter } from "./publishTelemetryAdapter";

/** Follows the desktop engine's publish attempts for as long as the caller is mounted. */
export function usePublishTelemetryListener(): void {
  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge?.on || !bridge.removeListener) return;
    const handle = createPublishTelemetryAdapter(bridge);
    const listener: ChannelListener<typeof bridgeEvents.publishTelemetry> = (_delivery, event) =>
      handle(event);
    bridge.on(bridgeEvents.publishTelemetry, listener);
    return () => bridge.removeListener(bridgeEvents.publishTelemetry, listener);
  }, []);
}
