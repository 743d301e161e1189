import { WifiOff } from "lucide-react";
import { useEffect } from "react";
import { publisherMediaInfoAtom } from "../../../media/info/publisherMediaByRoom";
import { describeReceivedMedia } from "../../../media/info/receivedMedia";
import { needsOwnHdrConversion } from "../../../platform/hdrConversion";
import {
  activeRoomIdAtom,
  receivedMediaAtom,
  toneMapActiveAtom,
  viewerStatsAtom,
} from "../../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { toast } from "../../../ui/toast";
import { JanusViewerClient } from "../janusViewerClient";
import { describeReceivedWebRTCMedia } from "./describeReceivedWebRTCMedia";
import {
  networkIssuesTracker,
  type QualityLevel,
  qualityLevelOf,
  qualityNotice,
  steadyValue,
} from "./networkQuality";
import {
  extractWebrtcStats,
  type ViewerNetworkStats,
  viewerStatsSummary,
  type WebrtcStatsSnapshot,
} from "./viewerNetworkStats";

function warn({ title, message }: { title: string; message: string }): void {
  toast.warning(title, message, {
    group: "network-quality",
    customIcon: <WifiOff size={20} strokeWidth={1.75} className="text-warning" />,
  });
}

/** Publishes what is received when its description changes, so that readers are not woken by each sample. */
function receivedMediaPublisher(roomId: string) {
  let lastText: string | undefined;
  let lastFps: number | undefined;
  return (stats: ViewerNetworkStats) => {
    const sending = sharedStore.get(publisherMediaInfoAtom)[roomId]?.info.sending;
    const received = describeReceivedWebRTCMedia(stats, sending, lastFps);
    const media = describeReceivedMedia(received, {
      ownConversionActive: sharedStore.get(toneMapActiveAtom),
      ownConversionNeeded: needsOwnHdrConversion(),
    });
    const text = JSON.stringify(media);
    if (text === lastText) return;
    lastText = text;
    lastFps = received.video?.fps;
    sharedStore.set(receivedMediaAtom, { roomId, media });
  };
}

function followQuality(client: JanusViewerClient, roomId: string): () => void {
  const settleLevel = steadyValue<QualityLevel>("good");
  const trackIssues = networkIssuesTracker();
  const publishMedia = receivedMediaPublisher(roomId);
  let level: QualityLevel = "good";
  let snapshot: WebrtcStatsSnapshot | undefined;

  const sample = () => {
    const previous = snapshot;
    const reading = extractWebrtcStats(client, previous);
    if (!reading) return;
    const { stats } = reading;
    snapshot = reading.snapshot;
    const next = settleLevel(qualityLevelOf(stats));
    const notice = qualityNotice(level, next);
    level = next;
    if (notice) warn(notice);
    const issues = trackIssues(stats);
    if (previous) sharedStore.set(viewerStatsAtom, { roomId, stats: viewerStatsSummary(stats), issues });
    publishMedia(stats);
  };

  client.on("stats-updated", sample);
  return () => {
    client.off("stats-updated", sample);
    sharedStore.set(viewerStatsAtom, null);
    if (sharedStore.get(receivedMediaAtom)?.roomId === roomId) sharedStore.set(receivedMediaAtom, null);
  };
}

/** Warns of a poor network, and reports what this viewer receives and how well. */
export function useNetworkQuality(activeClient: unknown): void {
  const roomId = useAtomValue(activeRoomIdAtom);
  const client = activeClient instanceof JanusViewerClient ? activeClient : null;
  useEffect(() => (client && roomId ? followQuality(client, roomId) : undefined), [client, roomId]);
}
