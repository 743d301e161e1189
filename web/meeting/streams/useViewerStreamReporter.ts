import { useEffect, useState } from "react";
import { clearPendingPublishRecord } from "../../analytics/mediaAnalytics";
import { combineEnds } from "../../lib/combineEnds";
import { streamViewerCountsAtom, withLoadingTimes } from "../../playback/sync/streamViewerCounts";
import { type MeetingEvent, useParticipantsMessages } from "../../realtime/useParticipantsMessages";
import {
  meetingRoleAtom,
  ownPresentingRoomIdAtom,
  receivedMediaAtom,
  stageStateAtom,
  viewerStatsAtom,
} from "../../stores/meetingRoomState";
import { atom, sharedStore, useAtomValue } from "../../stores/sharedStore";
import { takeStreamBlocked } from "../../streaming/seat/refusedPresentation";
import { followPublishOutcome } from "../../streaming/store/followPublishOutcome";
import { trackViewerStateTransition } from "./trackViewerStateTransition";
import { type ReportedViewerState, ViewerStateReporter } from "./viewerStateReporter";

const ofRoom = <Record extends { roomId: string }>(record: Record | null, roomId: string | null) =>
  record?.roomId === roomId ? record : null;

/** Changes with the issues, and not with each of the figures behind them. */
const networkIssuesKeyAtom = atom((get) => {
  const roomId = get(stageStateAtom)?.roomId ?? null;
  return ofRoom(get(viewerStatsAtom), roomId)?.issues.join() ?? "";
});

function viewerReport(roomId: string | null, state: ReportedViewerState | null) {
  if (!roomId || !state) return { roomId: null };
  const network = ofRoom(sharedStore.get(viewerStatsAtom), roomId);
  const media = ofRoom(sharedStore.get(receivedMediaAtom), roomId)?.media;
  const notice = ofRoom(sharedStore.get(stageStateAtom), roomId)?.notice;
  return {
    roomId,
    state,
    ...(network && { issues: network.issues, stats: network.stats }),
    ...(media && { media }),
    // The presenter reads it beside the name.
    ...(state !== "playing" && notice && { issues: [notice] }),
  };
}

function takeViewerCounts({ counts }: MeetingEvent<"stream-viewer-counts">): void {
  if (counts.length === 0) return;
  const known = sharedStore.get(streamViewerCountsAtom);
  const listed = counts.map(({ roomId, active, total, viewers = [] }) => [
    roomId,
    { active, total, viewers: withLoadingTimes(viewers, known[roomId]?.viewers, performance.now()) },
  ]);
  sharedStore.set(streamViewerCountsAtom, { ...known, ...Object.fromEntries(listed) });
}

/** Reports this page's playback state to the service, and follows its updates about the meeting's streams. */
export function useViewerStreamReporter(meetingId: string | undefined): void {
  const { socket, isConnected, sendMessage, on, off } = useParticipantsMessages(meetingId);
  const stage = useAtomValue(stageStateAtom);
  const networkIssuesKey = useAtomValue(networkIssuesKeyAtom);
  const received = useAtomValue(receivedMediaAtom);
  const roomId = stage?.roomId ?? null;
  const state = stage?.state ?? null;
  const issuesKey = stage?.notice ?? networkIssuesKey;
  const media = ofRoom(received, roomId)?.media;
  const mediaKey = media && JSON.stringify(media);

  const [reporter] = useState(
    () =>
      new ViewerStateReporter({
        send: (room, reported) => sendMessage("viewer-stream-state", viewerReport(room, reported)),
        hasStats: (room) => ofRoom(sharedStore.get(viewerStatsAtom), room) !== null,
        trackTransition: trackViewerStateTransition,
      }),
  );
  useEffect(() => {
    reporter.update({ roomId, state, issuesKey, isConnected, mediaKey });
  }, [reporter, roomId, state, issuesKey, isConnected, mediaKey]);
  useEffect(() => () => reporter.stop(), [reporter]);

  useEffect(() => {
    on("stream-blocked", takeStreamBlocked);
    on("stream-viewer-counts", takeViewerCounts);
    return () => {
      off("stream-blocked", takeStreamBlocked);
      off("stream-viewer-counts", takeViewerCounts);
    };
  }, [on, off]);
  useEffect(() => combineEnds(followPublishOutcome(), clearPendingPublishRecord), []);

  const ownRoomId = useAtomValue(ownPresentingRoomIdAtom);
  const mayCount = useAtomValue(meetingRoleAtom) === "admin" || ownRoomId !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another own room has other viewers
  useEffect(() => {
    if (isConnected && mayCount) socket?.emit("get-stream-viewer-counts");
  }, [socket, isConnected, mayCount, ownRoomId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the counts belong to one meeting
  useEffect(() => () => sharedStore.set(streamViewerCountsAtom, {}), [meetingId]);
}
