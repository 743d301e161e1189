import { useEffect } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { reportOrphanedLivePublishes } from "../../analytics/livePublishes";
import { usePublishTelemetryListener } from "../../analytics/usePublishTelemetryListener";
import { gaConfigApi } from "../../api/gaConfigApi";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { renewWebSocket } from "../../realtime/socket";
import { getStoredPublisherRoomId, publisherRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { desktopLossAtom } from "../../stores/loss";
import { followAtom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { forgetStoredRoom } from "../seat/heldRoom";
import { ownSeat } from "../seat/ownSeat";
import { getStoredBufferedSource, pendingStopRecord, startProtectionRecord } from "../store/publisherRecords";
import { streaming } from "../streaming";
import { leaveWithTheApp } from "./consoleLifetime";
import { followShell } from "./followShell";
import { tellPageCrashed } from "./tellPageCrashed";
import { useClosingCleanup } from "./useClosingCleanup";
import { useHdrMode } from "./useHdrMode";

let hasLookedForOrphans = false;

/** Ends what an earlier page left behind, after a crash for example. A buffered file goes on after a reload. */
async function cleanupOrphanedPublish(bridge: DesktopApi): Promise<void> {
  const pendingRoom = pendingStopRecord.read();
  const roomId = getStoredPublisherRoomId() ?? pendingRoom;
  const hasActivePublisherRoomId = sharedStore.get(publisherRoomIdAtom) !== null;
  const isResumable = getStoredBufferedSource() !== null && roomId !== pendingRoom;
  if (hasActivePublisherRoomId || isResumable) return;
  // A page that was left has given its seat back. After a new launch of the app, session storage is empty: what was
  // presented ended long ago.
  const crashedRoomId = startProtectionRecord.read() === null ? null : ownSeat.leftoverRoomId();
  ownSeat.abandon();
  if (crashedRoomId) tellPageCrashed(crashedRoomId);
  if (!roomId) return;
  forgetStoredRoom();
  reportOrphanedLivePublishes(roomId);
  // The engine may still be sending the presenter's screen.
  await bridge.streaming.stopJanusPublishing().catch((error: unknown) => {
    console.warn("[useStreamingConnection] Orphan cleanup: stopJanusPublishing failed:", error);
  });
}

export function useDesktopShellSync(): void {
  const userId = useAtomValue(currentUserIdAtom);
  usePublishTelemetryListener();

  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge) return;
    void gaConfigApi.getGaConfig();
    return followShell(bridge, {
      takeStatus: streaming.takeStatus,
      whenLost: (act) => ownSeat.whenLost("engine", act),
      loseSeat: ownSeat.lose,
      endLostPublish: () => streaming.stopStreaming("connection-lost"),
      renewConnection: renewWebSocket,
    });
  }, []);

  // An older desktop app doesn't take it.
  useEffect(() => followAtom(desktopLossAtom, (loss) => getDesktopBridge()?.setLoss?.(loss)), []);

  useEffect(() => {
    const bridge = getDesktopBridge();
    if (!bridge || !userId || hasLookedForOrphans) return;
    hasLookedForOrphans = true;
    void cleanupOrphanedPublish(bridge);
  }, [userId]);
}

/** Mounted once, on every page of the desktop window. */
export default function DesktopShellSync() {
  useDesktopShellSync();
  useHdrMode();
  useClosingCleanup(leaveWithTheApp);
  return null;
}
