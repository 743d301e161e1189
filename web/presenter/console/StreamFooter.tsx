import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { areRulesCurrentAtom } from "../../policy/missedRules";
import { isPickingCaptureAtom } from "../../publishing/whip/screenshareState";
import { combinePipePhases } from "../../sources/controls/combinePipePhases";
import { PresentingFrom } from "../../sources/controls/PresentingFrom";
import { ProtectionWait } from "../../sources/controls/ProtectionWait";
import { pipePhasesAtom } from "../../sources/controls/pipePhases";
import { isStartPendingAtom, streamingLoadingAtom } from "../../stores/activityState";
import { isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { isPresentingAtom, isSwitchingAtomRead } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, uploadQueueAtom } from "../../stores/uploadQueueState";
import { ConnectionStatus, DamType } from "../../stores/vocabulary";
import { recoverFromOutage, stopForOutage } from "../../streaming/desktop/consoleLifetime";
import { selectionObstacleAtom } from "../../streaming/protectionBlock";
import { whipToNativeSwitchingAtom } from "../../streaming/store/liveState";
import { useStreaming } from "../../streaming/useStreaming";
import { PresentButton } from "../../ui/PresentButton";
import { useInternetStatus } from "../../ui/useInternetStatus";
import { isEngineAwaitedAtom } from "../preview/engineReadiness";
import { MeetingsNote } from "./MeetingsNote";
import { startPresenting } from "./startPresenting";

/** The selection can carry the chosen protection, and enough of it is stored if it is to be buffered. */
const isSelectionPresentableAtom = atom((get) => {
  if (get(selectionObstacleAtom)) return false;
  const source = get(selectedSourceAtom);
  const queue = get(uploadQueueAtom);
  if (source?.damFile?.damType === DamType.MEDIAPACKAGE) {
    const { assetId } = source.damFile;
    const item = get(mediaPackageQueueAtom).find(({ channelId }) => channelId === assetId);
    if (!item || item.status === "ready") return true;
    return item.status === "ingesting" && isPlayableWhileIngesting(item.progress?.pushed);
  }
  if (source?.damFile) {
    const upload = findUploadOf(queue, source.damFile.assetId);
    return !upload || upload.status === "processing" || upload.status === "completed";
  }
  return source !== null;
});

export function StreamFooter() {
  const { toggleStreaming } = useStreaming();
  const isEngineAwaited = useAtomValue(isEngineAwaitedAtom);
  const loading = useAtomValue(streamingLoadingAtom);
  const isLive = useAtomValue(isPresentingAtom);
  const hasSource = useAtomValue(isSelectionPresentableAtom);
  // Until the workspace's settings are applied, a start would leave out the protection that was chosen.
  const isProtectionKnown = useAtomValue(areRulesCurrentAtom);
  const isStarting = useAtomValue(isStartPendingAtom);
  const { isOnline } = useInternetStatus({
    onOffline: () => void stopForOutage(),
    onReconnect: () => void recoverFromOutage(),
  });

  // What is live goes on after a short outage, so it can be stopped during one.
  const isCutOff = !isOnline && !isLive;

  const isPicking = useAtomValue(isPickingCaptureAtom);
  const busyPhase = combinePipePhases([
    ...useAtomValue(pipePhasesAtom),
    { pipe: "switch", phase: useAtomValue(whipToNativeSwitchingAtom) ? "switching" : null },
    { pipe: "store", phase: isStarting && loading.direction === "stopping" ? null : loading.direction },
    { pipe: "pending", phase: isStarting ? "starting" : null },
  ]);

  function stop(): void {
    mixpanelService.track(MixpanelEvent.DesktopStreamToggle, { action: "stop" });
    void toggleStreaming();
  }

  return (
    <>
      {!isLive && <MeetingsNote />}
      {!isLive && <PresentingFrom />}
      {hasSource && !isLive && isOnline && <ProtectionWait />}
      <PresentButton
        // Also while the engine connects again: it must be possible to stop what goes live by itself.
        janusState={isLive ? ConnectionStatus.Publishing : ConnectionStatus.Disconnected}
        isStreaming={isLive}
        isLoading={loading.isLoading || busyPhase !== null || isCutOff}
        loadingDirection={isCutOff ? null : busyPhase}
        isSwitching={useAtomValue(isSwitchingAtomRead)}
        hasSource={hasSource}
        isOffline={isCutOff}
        // A running presentation can be ended whatever has become of its source.
        disabled={
          isCutOff ||
          isPicking ||
          isStarting ||
          (!isLive && (isEngineAwaited || !hasSource || !isProtectionKnown))
        }
        onClick={isLive ? stop : () => void startPresenting()}
      />
    </>
  );
}
