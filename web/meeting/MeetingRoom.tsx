import { type ReactNode, useEffect, useRef, useState } from "react";
import { stageStateAtom } from "../stores/meetingRoomState";
import { atom, useAtomValue } from "../stores/sharedStore";
import { LoadingView } from "../ui/LoadingView";
import { mergeClassNames } from "../ui/mergeClassNames";
import { useOnDemand } from "../ui/onDemand";
import { RenderLater } from "../ui/RenderLater";
import { useStartWait } from "../ui/useStartWait";
import { useDrawingControls } from "./annotations/useDrawingControls";
import {
  usePlaybackControlRequests,
  usePlaybackRequestState,
} from "./controlRequests/usePlaybackControlRequests";
import { useNetworkQuality } from "./live/stats/useNetworkQuality";
import type { MeetingVisit } from "./meetingVisit";
import { useParticipantsSync } from "./participants/useParticipantsSync";
import { ConnectionErrorScreen } from "./session/ConnectionErrorScreen";
import { useMeetingRole } from "./session/meetingRole";
import { useMeetingIdentity } from "./session/useMeetingIdentity";
import { useMeetingRoomLogout } from "./session/useMeetingRoomLogout";
import { useOfflineRecovery } from "./session/useOfflineRecovery";
import { WhileConnected } from "./stage/EmptyView";
import { MainVideo } from "./stage/MainVideo";
import type { MainVideoHandle } from "./stage/Stage";
import { WebrtcPlaybackStateListener } from "./streams/WebrtcPlaybackStateListener";
import { pressTargets } from "./toolbar/pressTargets";
import { useActivePanel } from "./toolbar/useActivePanel";
import { useOverlayAutoHide } from "./toolbar/useOverlayAutoHide";
import { useResetViewerVolume } from "./toolbar/useResetViewerVolume";
import { useMeetingRoomConnections } from "./useMeetingRoomConnections";

const isStageLoadingAtom = atom((get) => (get(stageStateAtom)?.state ?? "loading") === "loading");

const loadControls = () => import("./RoomControls");

/** As black as the stage that follows. */
export function StageLoading({ children = <LoadingView /> }: { children?: ReactNode }) {
  return (
    <div data-theme="dark" className="relative h-dvh bg-stage text-ink">
      {children}
    </div>
  );
}

interface MeetingRoomProps {
  visit: MeetingVisit;
  /** Called with true once the page may load what would compete with the first frame. */
  onStageStarted: (hasStarted: boolean) => void;
}

export function MeetingRoom({ visit, onStageStarted }: MeetingRoomProps) {
  const { meetingId } = visit;
  const { isGuest } = useMeetingIdentity();
  useResetViewerVolume();
  const room = useMeetingRoomConnections(visit);
  const { activeClient, activeStream, cleanupAllClients } = room;
  useNetworkQuality(activeClient);
  useOfflineRecovery({ ...room, hasStage: activeStream !== undefined });
  const { isAdminPromotedDialogOpen, dismissAdminPromotedDialog } = useParticipantsSync(meetingId);
  const { handleLogout, isLoggingOut } = useMeetingRoomLogout(cleanupAllClients);

  const videoPlayerRef = useRef<MainVideoHandle>(null);
  const { activePanel, setActivePanel } = useActivePanel();
  const [isDropdownOpen, setIsDropdownOpen] = useState(false);
  const { phase, showOverlay, forceShowOverlay } = useOverlayAutoHide(activePanel !== null || isDropdownOpen);
  const isAdmin = useMeetingRole().role === "admin";
  const watchedRoomId = activeStream?.roomId;
  const { requestState, requestControl, decide } = usePlaybackControlRequests(meetingId, watchedRoomId);
  const playbackRequestState = usePlaybackRequestState(watchedRoomId, requestState(watchedRoomId));
  const drawing = useDrawingControls(meetingId, activeClient !== null);
  const isStreamLoading = useAtomValue(isStageLoadingAtom) && room.streams.length > 0;
  const hasStageStarted = useStartWait(!room.isLoading && !isStreamLoading, !room.isLoading);
  useEffect(() => onStageStarted(hasStageStarted), [hasStageStarted, onStageStarted]);
  const RoomControls = useOnDemand(loadControls, hasStageStarted).loaded?.RoomControls;

  if (isLoggingOut) return <StageLoading />;
  if (room.isLoading) {
    return (
      <StageLoading>
        <WhileConnected>
          <LoadingView />
        </WhileConnected>
      </StageLoading>
    );
  }
  if (room.error) return <ConnectionErrorScreen />;
  return (
    <main
      className={mergeClassNames(
        "relative h-dvh overflow-hidden bg-stage",
        // Also over a hidden button, which has a pointer of its own.
        phase === "hidden" && !drawing.isDrawing && "cursor-none **:cursor-none!",
      )}
      style={pressTargets(phase, drawing.isDrawing)}
    >
      <MainVideo
        meetingId={meetingId}
        client={activeClient}
        activeStream={activeStream}
        watermark={room.watermark}
        showOverlay={showOverlay}
        drawTool={drawing.isDrawing ? drawing.tool : null}
        {...drawing.stroke}
        ref={videoPlayerRef}
      />
      <WebrtcPlaybackStateListener meetingId={meetingId} />
      {RoomControls && (
        <RenderLater>
          <RoomControls
            meetingId={meetingId}
            room={room}
            showOverlay={showOverlay}
            forceShowOverlay={forceShowOverlay}
            videoPlayerRef={videoPlayerRef}
            playbackRequestState={playbackRequestState}
            onPlaybackButtonClick={isGuest ? undefined : requestControl}
            onDecidePlaybackRequest={decide}
            drawing={drawing}
            activePanel={activePanel}
            setActivePanel={setActivePanel}
            setIsDropdownOpen={setIsDropdownOpen}
            onLogout={handleLogout}
            dismissAdminPromotion={isAdmin && isAdminPromotedDialogOpen ? dismissAdminPromotedDialog : null}
          />
        </RenderLater>
      )}
    </main>
  );
}
