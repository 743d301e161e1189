import { useEffect } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { reportOrphanedLivePublishes } from "../../analytics/mediaAnalytics";
import { usePublishTelemetryListener } from "../../analytics/usePublishTelemetryListener";
import { gaConfigApi } from "../../api/gaConfigApi";
import { browserStorage, type PageStorage, tabStorage } from "../../platform/browserStorage";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import { renewWebSocket } from "../../realtime/socket";
import { getStoredPublisherRoomId, publisherRoomIdAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { desktopLossAtom } from "../../stores/loss";
import { followAtom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { forgetStoredRoom } from "../seat/heldRoom";
import { ownSeat } from "../seat/ownSeat";
import {
  getPendingPublisherStop,
  getStoredBufferedSource,
  startProtectionRecord,
} from "../store/publisherRecords";
import { streaming } from "../streaming";
import { leaveWithTheApp } from "./consoleLifetime";
import { followShell } from "./followShell";
import { tellPageCrashed } from "./tellPageCrashed";
import { useClosingCleanup } from "./useClosingCleanup";
import { useHdrMode } from "./useHdrMode";

let hasLookedForOrphans = false;

interface OrphanCleanup {
  /** This page presents something itself. */
  hasActivePublisherRoomId: boolean;
  desktopAPI: DesktopApi | undefined;
  storage: PageStorage;
  /** Outlives a reload, but not the app. */
  bufferedStorage: PageStorage;
  releaseSeat: (roomId: string | null) => void;
  reportOrphanedPublishStop: (roomId: string) => void;
}

/** Those that are being cleaned up. */
const orphanCleanupRooms = new Set<string>();

/**
 * Ends what an earlier page left behind, after a crash for example. A buffered file goes on after a reload. Returns
 * whether there was anything to end.
 */
async function cleanupOrphanedPublish(cleanup: OrphanCleanup): Promise<boolean> {
  const { hasActivePublisherRoomId, desktopAPI, storage, bufferedStorage } = cleanup;
  const pendingRoom = getPendingPublisherStop(storage);
  const roomId = getStoredPublisherRoomId(storage) ?? pendingRoom;
  const isResumable = getStoredBufferedSource(bufferedStorage) !== null && roomId !== pendingRoom;
  if (!desktopAPI || hasActivePublisherRoomId || isResumable) return false;
  if (roomId && orphanCleanupRooms.has(roomId)) return false;
  cleanup.releaseSeat(roomId);
  if (!roomId) return false;
  orphanCleanupRooms.add(roomId);
  cleanup.reportOrphanedPublishStop(roomId);
  // The engine may still be sending the presenter's screen.
  await desktopAPI.streaming.stopJanusPublishing().catch((error: unknown) => {
    console.warn("[useStreamingConnection] Orphan cleanup: stopJanusPublishing failed:", error);
  });
  orphanCleanupRooms.delete(roomId);
  return true;
}

/** Of an earlier page, if the service still lists what that presented. */
function releaseSeat(roomId: string | null): void {
  // A page that was left has given its seat back. After a new launch of the app, session storage is empty: what was
  // presented ended long ago.
  const crashedRoomId = startProtectionRecord.read() === null ? null : ownSeat.leftoverRoomId();
  ownSeat.abandon();
  if (crashedRoomId) tellPageCrashed(crashedRoomId);
  if (roomId) forgetStoredRoom();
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
    const desktopAPI = getDesktopBridge();
    if (!desktopAPI || !userId || hasLookedForOrphans) return;
    hasLookedForOrphans = true;
    void cleanupOrphanedPublish({
      hasActivePublisherRoomId: sharedStore.get(publisherRoomIdAtom) !== null,
      desktopAPI,
      storage: browserStorage,
      bufferedStorage: tabStorage,
      releaseSeat,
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
