import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { streamingLoadingAtom, streamingStatusAtom } from "../../stores/activityState";
import { useAtomValue } from "../../stores/sharedStore";
import { ConnectionStatus } from "../../stores/vocabulary";
import { recoverFromOutage, stopForOutage } from "../../streaming/desktop/consoleLifetime";
import { isNativePublishActiveAtom } from "../../streaming/store/liveState";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streaming } from "../../streaming/streaming";
import { PresentButton } from "../../ui/PresentButton";
import { useInternetStatus } from "../../ui/useInternetStatus";
import { useStartPresenting } from "./useStartPresenting";

function stop(): void {
  mixpanelService.track(MixpanelEvent.DesktopStreamToggle, { action: "stop" });
  void streaming.toggleStreaming();
}

export function StreamFooter() {
  const { initialized } = useAtomValue(streamingStatusAtom);
  const { isLoading, direction } = useAtomValue(streamingLoadingAtom);
  const isLive = useAtomValue(isNativePublishActiveAtom);
  const hasSource = useAtomValue(selectedSourceAtom) !== null;
  const { isStarting, start } = useStartPresenting();
  const { isOnline } = useInternetStatus({
    onOffline: () => void stopForOutage(),
    onReconnect: () => void recoverFromOutage(),
  });
  const isSwitching = isLoading && direction === "switching";

  return (
    <PresentButton
      // Also while the engine connects again: it must be possible to stop what goes live by itself.
      janusState={isLive ? ConnectionStatus.Publishing : ConnectionStatus.Disconnected}
      isStreaming={isLive}
      isLoading={isLoading || isStarting || !isOnline}
      loadingDirection={isOnline ? (isStarting && !isSwitching ? "starting" : direction) : null}
      hasSource={hasSource}
      isOffline={!isOnline}
      // A running presentation can be ended whatever has become of its source.
      disabled={!isOnline || isStarting || isSwitching || (!isLive && !(initialized && hasSource))}
      onClick={isLive ? stop : () => void start()}
    />
  );
}
