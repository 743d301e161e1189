import { bridgeEvents } from "../../../src/shared/bridgeRoutes";
import type {
  BlockedProcessState,
  ChannelListener,
  DesktopApi,
  JanusConnectionLost,
} from "../../../src/shared/desktopApi";
import { CONNECTION_LOST_TEXT, type StreamingStatus } from "../../../src/shared/streamingStatus";
import { MixpanelEvent } from "../../analytics/events";
import { endLivePublishes } from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import { getOperatingSystem } from "../../platform/platform";
import { isGatewayAwaitedAtom, publisherRoomIdAtom, streamingStatusAtom } from "../../stores/activityState";
import { pipelineOf, selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { ConnectionStatus } from "../../stores/vocabulary";
import { isScreenCapturedAtom } from "../store/liveState";
import { forgetLostFilm, noteLostFilm } from "../store/lostFilm";
import { setGatewayAwaited } from "../store/presentationSetters";
import { serverUrlRecord } from "../store/publisherRecords";
import { isModeSwitchInProgress, isUserStopInProgress } from "../store/streamingGuards";
import { type ScreenAccessState, watermarkTextAtom } from "../store/streamingState";
import { streamingStoreActions } from "../store/streamingStoreActions";
import { showStreamDisconnected, showStreamReconnected } from "../store/streamNotices";
import { createPublisherStatsWindow } from "./publisherStatsWindow";

const TAG = "[useDesktopShellSync]";
const PERMISSION_INTERVAL_MS = 5_000;

const { setSources, setWatermark } = streamingStoreActions;

function changeScreenAccess(change: Partial<ScreenAccessState["screen"]>): void {
  setSources(({ screen }) => ({ screen: { ...screen, ...change, checking: false } }));
}

function applyBlockedProcesses(state: Partial<BlockedProcessState> | null | undefined): void {
  if (!state) return;
  changeScreenAccess({ blocked: state.hasBlockedProcess ?? false, blockedProcesses: state.matches ?? [] });
}

async function checkPermission({ screen }: DesktopApi): Promise<void> {
  changeScreenAccess({ hasPermission: await screen.checkPermission() });
}

/**
 * Takes the engine's state over, and ends what it still does for an earlier page. On a bad connection this part of
 * the page is loaded late: the presenter may have chosen a source or typed a watermark by then, or be live.
 */
async function readShell(bridge: DesktopApi, takeStatus: ShellSyncOptions["takeStatus"]): Promise<void> {
  const { streaming: engine } = bridge;
  const chosen = sharedStore.get(selectedSourceAtom);
  try {
    if (!chosen || pipelineOf(chosen) !== "engine") {
      void engine.stopJanusPublishing();
      void engine.clearSource();
    }
    const status = await engine.getStatus();
    if (status) takeStatus(status);
    await checkPermission(bridge);
    applyBlockedProcesses(await engine.checkBlockedProcesses());
    const { success, watermark } = await engine.getWatermark();
    if (success && !sharedStore.get(watermarkTextAtom)) setWatermark(watermark);
  } catch (error) {
    console.error(`${TAG} Failed to read the desktop app's state:`, error);
  }
}

export interface ShellSyncOptions {
  takeStatus: (status: StreamingStatus) => void;
  /** The publish has broken off. Runs `act` unless something else takes its place. */
  whenLost: (act: () => void) => void;
  /** Gives the seat up. Returns whether the presenter has been told why the publish ended. */
  loseSeat: () => boolean;
  /** The gateway won't carry the publish any more: ends it here too. */
  endLostPublish: () => Promise<unknown>;
  /** Opens the page's own connection to the service again. */
  renewConnection: () => void;
}

/** Keeps the streaming store in sync with the desktop app. Returns the unsubscribe function. */
export function followShell(
  bridge: DesktopApi,
  { takeStatus, whenLost, loseSeat, endLostPublish, renewConnection }: ShellSyncOptions,
): () => void {
  const { streaming: engine } = bridge;
  const sampleStats = createPublisherStatsWindow({
    target: () => ({
      roomId: sharedStore.get(publisherRoomIdAtom) ?? "",
      serverUrl: serverUrlRecord.read() ?? "",
    }),
    report: (props) => mixpanelService.track(MixpanelEvent.DesktopWebRTCStats, props),
  });
  const end = (reason: string) =>
    endLostPublish().catch((error) =>
      console.warn(`${TAG} The lost publish (${reason}) left a trace:`, error),
    );

  const onStatus: ChannelListener<typeof bridgeEvents.engineStatus> = (_delivery, status) => {
    const hadFailed = sharedStore.get(streamingStatusAtom).publishers?.janus === ConnectionStatus.Error;
    takeStatus(status);
    sampleStats(status);
    const hasFailed = status.publishers?.janus === ConnectionStatus.Error;
    const isPresenting = sharedStore.get(publisherRoomIdAtom) !== null;
    if (!hasFailed || hadFailed || !isPresenting || sharedStore.get(isGatewayAwaitedAtom)) return;
    // Only the media stopped. Nothing restarts it, and viewers would keep seeing the last frame.
    onConnectionLost({ reason: "hangup", message: CONNECTION_LOST_TEXT });
  };

  const onConnectionLost = ({ reason, message }: JanusConnectionLost) => {
    const mayComeBack = reason === "disconnected";
    // If the network is gone, this page's connection is as dead, and would notice only after the seat has lapsed.
    if (mayComeBack && !sharedStore.get(isGatewayAwaitedAtom)) renewConnection();
    if (mayComeBack) noteLostFilm();
    setGatewayAwaited(mayComeBack);
    const expectedCause = isModeSwitchInProgress() ? "mode switch" : isUserStopInProgress() && "user stop";
    if (expectedCause) return console.info(`${TAG} Suppressing the hang-up of a ${expectedCause}`);
    whenLost(() => {
      console.error(`${TAG} Janus connection lost:`, reason, message);
      if (mayComeBack) {
        showStreamDisconnected(message);
        return;
      }
      if (!loseSeat()) showStreamDisconnected(message);
      void end(reason);
    });
  };

  bridge.on(bridgeEvents.engineStatus, onStatus);
  const subscriptions = [
    engine.onBlockedProcessesChanged(applyBlockedProcesses),
    engine.onJanusConnectionLost(onConnectionLost),
    engine.onJanusReconnected(() => {
      setGatewayAwaited(false);
      // Also sent when a stop cuts the attempt short.
      if (isUserStopInProgress()) return;
      forgetLostFilm();
      console.info(`${TAG} Janus reconnected`);
      showStreamReconnected();
    }),
    bridge.onJanusServerUnavailable(() => {
      console.warn(`${TAG} Janus server unavailable`);
      // The publish has ended with it, and the next one may be starting: only its record is left.
      endLivePublishes({ kinds: ["webrtc"], endReason: "connection-lost" });
    }),
  ];
  void readShell(bridge, takeStatus);
  const poll = setInterval(() => {
    // On Windows each question starts three programs. Picking a source and starting ask by themselves.
    if (getOperatingSystem() === "Windows" && !sharedStore.get(isScreenCapturedAtom)) return;
    checkPermission(bridge).catch((error) => console.warn("Failed to check screen permission:", error));
  }, PERMISSION_INTERVAL_MS);

  return () => {
    clearInterval(poll);
    setGatewayAwaited(false);
    bridge.removeListener(bridgeEvents.engineStatus, onStatus);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
