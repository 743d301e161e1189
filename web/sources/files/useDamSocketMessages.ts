import { useEffect, useRef } from "react";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";
import { preparationErrorText } from "../../ingest/upload/queue/uploadQueue";
import { combineEnds } from "../../lib/combineEnds";
import {
  type DamFileRemoved,
  type DamPlaybackReady,
  type DamPrepareComplete,
  type DamPrepareError,
  fileEvents,
} from "../../realtime/events/files";
import { hear } from "../../realtime/hear";
import { getSocket, isPageUnloading, onEachConnection, onMissedEvents } from "../../realtime/socket";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { CLOUD_PROVIDERS, isStorageProvider } from "../../stores/cloudProviders";
import { sharedStore } from "../../stores/sharedStore";
import { ownSeat } from "../../streaming/seat/ownSeat";
import { tellWatermarkGone } from "../../streaming/setWatermark";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { showStreamLapsed } from "../../streaming/store/streamNotices";
import { streaming } from "../../streaming/streaming";
import { toast } from "../../ui/toast";

const DAM_DISCONNECT_GRACE_MS = 60_000;

export interface DamMessageHandlers {
  onPrepareComplete?(event: DamPrepareComplete): void;
  onPlaybackReady?(event: DamPlaybackReady): void;
  onPrepareError?(event: DamPrepareError): void;
  onFileRemoved?(event: DamFileRemoved): void;
  /** What was sent while the event channel was interrupted is lost. */
  onSocketReconnect?(signal: AbortSignal): void;
  /** The event channel is lost for good. */
  onSocketDisconnect?(): void;
}

type Listener = { current: DamMessageHandlers };

const listeners = new Set<Listener>();
let stopFollowing = () => {};

/** Passes on what the service says about prepared files, and ends a buffered presentation that has lost it. */
export function useDamSocketMessages(handlers: DamMessageHandlers): void {
  const latest = useRef(handlers);
  latest.current = handlers;
  useEffect(() => listenToDamMessages(latest), []);
}

/** The page counts, tells and gives up once, however many lists listen. Returns the unsubscribe function. */
export function listenToDamMessages(listener: Listener): () => void {
  listeners.add(listener);
  if (listeners.size === 1) stopFollowing = follow();
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) stopFollowing();
  };
}

function trackPreparation(damType: unknown, outcome: "Complete" | "Failure", properties: EventProperties) {
  if (!isStorageProvider(damType)) return;
  const name = `Desktop${CLOUD_PROVIDERS[damType].eventKey}PrepareFile${outcome}` as const;
  mixpanelService.track(MixpanelEvent[name], properties);
}

function tell(call: (handlers: DamMessageHandlers) => void): void {
  for (const { current } of [...listeners]) call(current);
}

const handleFileEvents = () =>
  hear(fileEvents, {
    "dam-prepare-complete": (event) => {
      tell((handlers) => handlers.onPrepareComplete?.(event));
      const { damType, assetId, duration, mediaPackageChannelId } = event;
      const pipeline = mediaPackageChannelId ? "mediapackage" : "s3";
      trackPreparation(damType, "Complete", { damType, assetId, durationSec: duration, pipeline });
    },
    "dam-playback-ready": (event) => tell((handlers) => handlers.onPlaybackReady?.(event)),
    "dam-prepare-error": (event) => {
      const { damType, assetId, error } = event;
      console.error("[useDamSocketMessages] Prepare error:", error);
      const text = preparationErrorText(assetId, error);
      toast.error("Failed to prepare file", text, { group: "dam-prepare-error" });
      tell((handlers) => handlers.onPrepareError?.(event));
      trackPreparation(damType, "Failure", { damType, assetId, error });
    },
    "dam-file-removed": (event) => tell((handlers) => handlers.onFileRemoved?.(event)),
  });

/** By now the service has freed the seat. The presenter can start the same film again, with its text watermark. */
const endLapsed = () => streaming.end({ how: "refused" });

/** The page has closed its connection on purpose, and the next one can be somebody else's. */
function endForGood(): Promise<void> {
  if (sharedStore.get(watermarkTextAtom).trim()) tellWatermarkGone();
  return streaming.resetStreaming();
}

function follow(): () => void {
  let grace: ReturnType<typeof setTimeout> | undefined;
  const endGrace = () => {
    clearTimeout(grace);
    grace = undefined;
  };
  const giveUp = (end: () => Promise<void>) => {
    endGrace();
    // Not for a file that another device presents.
    if (sharedStore.get(activeDamAssetIdAtom) && ownSeat.record()) {
      void end();
      // What it advises depends on when this presentation was lost.
      showStreamLapsed();
    }
    tell((handlers) => handlers.onSocketDisconnect?.());
  };
  const onLost = () => {
    if (isPageUnloading()) return;
    // Closed by the page: it will not come back by itself.
    if (!getSocket()) giveUp(endForGood);
    else grace ??= setTimeout(giveUp, DAM_DISCONNECT_GRACE_MS, endLapsed);
  };
  return combineEnds(
    handleFileEvents(),
    onEachConnection(({ signal }) => {
      endGrace();
      signal.addEventListener("abort", onLost);
    }),
    onMissedEvents((signal) => tell((handlers) => handlers.onSocketReconnect?.(signal))),
    endGrace,
  );
}
