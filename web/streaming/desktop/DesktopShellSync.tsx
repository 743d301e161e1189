import { useEffect } from "react";
import { reportOrphanedLivePublishes } from "../../analytics/livePublishes";
import { usePublishTelemetryListener } from "../../analytics/usePublishTelemetryListener";
import { gaConfigApi } from "../../api/gaConfigApi";
import { desktopBridge } from "../../platform/desktopBridge";
import { usePublisherHeartbeat } from "../../realtime/publisherHeartbeat";
import { renewWebSocket } from "../../realtime/socket";
import { isJanusPublishingAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { followDesktopAnnouncements } from "../publisherReady";
import { cleanupOrphanedPublish } from "../seat/cleanupOrphanedPublish";
import { streaming } from "../streaming";
import { leaveWithTheApp } from "./consoleLifetime";
import { followShell } from "./followShell";
import { useClosingCleanup } from "./useClosingCleanup";
import { useHdrMode } from "./useHdrMode";

/** The engine may still send for a room that the page has let go. */
const isPublishingAtom = atom((get) => get(publisherRoomIdAtom) !== null || get(isJanusPublishingAtom));

let hasLookedForOrphans = false;

export function useDesktopShellSync(): void {
  const userId = useAtomValue(currentUserIdAtom);
  usePublishTelemetryListener();
  // A presentation goes on when its route is left and when the gateway is lost briefly; so must its
  // heartbeat.
  usePublisherHeartbeat({ isStreaming: useAtomValue(isPublishingAtom) });

  useEffect(() => {
    const bridge = desktopBridge();
    if (!bridge) return;
    void gaConfigApi.getGaConfig();
    followDesktopAnnouncements();
    return followShell(bridge, {
      endLostPublish: () => streaming.stopStreaming("connection-lost"),
      renewConnection: renewWebSocket,
    });
  }, []);

  useEffect(() => {
    const bridge = desktopBridge();
    if (!bridge || !userId || hasLookedForOrphans) return;
    hasLookedForOrphans = true;
    void cleanupOrphanedPublish({
      stopEngine: () => bridge.streaming.stopJanusPublishing(),
      giveBackSeat: (roomId) => streaming.giveBackSeat(roomId, { isLeftOver: true }),
      reportOrphanedPublishStop: reportOrphanedLivePublishes,
    });
  }, [userId]);
}

/** Mounted once, on every page of the desktop window. */
export default function DesktopShellSync() {
  useDesktopShellSync();
  useHdrMode();
  useClosingCleanup(leaveWithTheApp);
  return null;
}
