import { Users } from "lucide-react";
import { memo, useCallback, useEffect, useState, useSyncExternalStore } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { publisherMediaInfoAtom } from "../../media/info/publisherMediaByRoom";
import { DAMClient } from "../../playback/sync/damClient";
import { setAnalyticsActor } from "../../playback/sync/playbackAnalytics";
import { currentIdentityAtom } from "../../stores/identityState";
import { activeRoomIdAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { isSoundRefusedAtom, useMutedValue } from "../../stores/viewerSound";
import { generateAvatarColor } from "../../ui/colorGenerator";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { StatusDot } from "../../ui/StatusDot";
import type { DrawingControls, DrawingTool } from "../annotations/useDrawingControls";
import { pendingPlaybackRequestsAtom } from "../controlRequests/playbackRequestStore";
import { mustAskForPlaybackControlAtom } from "../controlRequests/playbackRights";
import type { PlaybackRequestState } from "../controlRequests/usePlaybackControlRequests";
import { ParticipantsPanel } from "../participants/panel/ParticipantsPanel";
import type { DecidePlaybackRequest } from "../participants/panel/PlaybackRequestsSection";
import { awaitingTotalAtom, viewerTotalAtom } from "../participants/participantsState";
import { PlaybackBar, type PlaybackBarProps } from "../playbackBar/PlaybackBar";
import { useMeetingRole } from "../session/meetingRole";
import { useAvatarUserKey } from "../session/useMeetingIdentity";
import { usePresenterPanelAccess } from "../session/usePresenterPanelAccess";
import { clearOfClientBar } from "../stage/clearOfClientBar";
import { isOwnCaptureShownAtom, usePlaybackControlVisibility } from "../stage/playbackClientKind";
import type { MainVideoHandle } from "../stage/Stage";
import type { RoomClient } from "../stage/stageSource";
import { useStreamClient } from "../stage/useStreamClient";
import { DrawingToolsMenu } from "./DrawingToolsMenu";
import { FileBufferButton } from "./FileBufferButton";
import { PlaybackRequestButton } from "./PlaybackRequestButton";
import { ToolbarButton } from "./ToolbarButton";
import { UserDropdown } from "./UserDropdown";
import type { RoomPanel } from "./useActivePanel";
import { ViewerLine } from "./ViewerLine";
import { VolumeControlConnected } from "./VolumeControl";

const GROUP = "press-toolbar flex rounded-lg bg-neutral-1";

/** The presenter sends silence, as the film has no sound. */
const isSentSilentAtom = atom((get) => {
  const { audio } = get(publisherMediaInfoAtom)[get(activeRoomIdAtom) ?? ""]?.info.sending ?? {};
  return audio?.silent === true;
});

const PANEL_EVENTS = {
  participants: [
    MixpanelEvent.MeetingRoomOpenParticipantsSidebar,
    MixpanelEvent.MeetingRoomCloseParticipantsSidebar,
  ],
  files: [MixpanelEvent.MeetingRoomOpenFileUploadSidebar, MixpanelEvent.MeetingRoomCloseFileUploadSidebar],
} as const;

interface MeetingRoomToolbarProps extends PlaybackBarProps {
  meetingId: string;
  showOverlay: boolean;
  playbackRequestState: PlaybackRequestState;
  onPlaybackButtonClick?: () => void;
  onDecidePlaybackRequest: DecidePlaybackRequest;
  drawing: DrawingControls;
  activePanel: RoomPanel | null;
  setActivePanel: (panel: RoomPanel | null) => void;
  setIsDropdownOpen: (isOpen: boolean) => void;
  onLogout: () => void;
}

/** Overlays the bottom of the stage, and hides while the page is idle. */
export const MeetingRoomToolbar = memo(function MeetingRoomToolbar({
  meetingId,
  showOverlay,
  playbackRequestState,
  onPlaybackButtonClick,
  onDecidePlaybackRequest,
  drawing,
  activePanel,
  setActivePanel,
  setIsDropdownOpen,
  onLogout,
  ...playback
}: MeetingRoomToolbarProps) {
  const { activeClient, videoPlayerRef } = playback;
  const { canDraw, isDrawing, toggleDrawing, startDrawing } = drawing;
  const { tool: drawTool, setTool: setDrawTool, setColor: setDrawColor } = drawing;
  const { strokeColor: drawColor } = drawing.stroke;
  const identity = useAtomValue(currentIdentityAtom);
  const isAdmin = useMeetingRole().role === "admin";
  const participantCount = useParticipantCount();
  const isControlRequested = useAtomValue(pendingPlaybackRequestsAtom).size > 0 && isAdmin;
  const activeStreamHasAudio = useActiveStreamHasAudio(activeClient);
  const isSoundMissed = useIsSoundMissed(activeClient, activeStreamHasAudio);
  const { showVolume, showPlayback, showSeekBar } = usePlaybackControlVisibility(activeClient);
  const canAskForPlaybackControl = useAtomValue(mustAskForPlaybackControlAtom);
  useEffect(
    () => setAnalyticsActor(canAskForPlaybackControl ? "grant" : "presenter"),
    [canAskForPlaybackControl],
  );
  const onRequest = showPlayback && canAskForPlaybackControl ? onPlaybackButtonClick : undefined;
  const { canShowPanel } = usePresenterPanelAccess();

  const onToggleDrawing = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomToggleDrawing, { enabled: !isDrawing });
    toggleDrawing();
  };
  const onSelectTool = (tool: DrawingTool) => {
    setDrawTool(tool);
    startDrawing();
  };
  /** On a tablet, the press that has brought the tools back has also stopped the drawing. */
  const onColorChange = (color: string) => {
    setDrawColor(color);
    startDrawing();
  };

  const changePanel = (panel: RoomPanel) => (isOpen: boolean) => {
    mixpanelService.track(PANEL_EVENTS[panel][isOpen ? 0 : 1]);
    setActivePanel(isOpen ? panel : null);
  };

  return (
    <section
      aria-label="Meeting controls"
      data-theme="dark"
      className={mergeClassNames(
        "pointer-events-none absolute inset-x-6 bottom-6 z-controls flex justify-end gap-2 select-none",
        "*:transition-[opacity,translate] *:duration-slow",
        clearOfClientBar(),
        !showOverlay &&
          !isDrawing &&
          "*:not-data-stays:not-has-data-resting:translate-y-6 *:not-data-stays:opacity-0",
      )}
    >
      <ViewerLine isAdmin={isAdmin} isOverSeekBar={showSeekBar} />
      <PlaybackBar {...playback} />
      {showVolume && (
        <div
          data-stays={isSoundMissed || undefined}
          className={mergeClassNames(GROUP, isSoundMissed && "[--press-toolbar:auto]")}
        >
          <VolumeControlConnected
            hasAudio={activeStreamHasAudio}
            onPlay={() => unmuteAndResume(videoPlayerRef.current)}
          />
        </div>
      )}
      <div className={GROUP}>
        <ParticipantsPanel
          open={activePanel === "participants"}
          onOpenChange={changePanel("participants")}
          meetingId={meetingId}
          isAdmin={isAdmin}
          onDecidePlaybackRequest={onDecidePlaybackRequest}
          rightButtonCount={1 + (onRequest ? 1 : 0) + (canDraw ? 1 : 0) + (canShowPanel ? 1 : 0)}
        >
          <ToolbarButton
            className="relative"
            title="View participants"
            aria-label={[
              "View participants",
              participantCount,
              isControlRequested && "playback control requested",
            ]
              .filter(Boolean)
              .join(", ")}
          >
            <Users size={20} strokeWidth={1.75} />
            {participantCount || null}
            {isControlRequested && <StatusDot tone="warning" className="absolute top-1.5 right-3" />}
          </ToolbarButton>
        </ParticipantsPanel>
        {onRequest && <PlaybackRequestButton state={playbackRequestState} onClick={onRequest} />}
        {canDraw && (
          <DrawingToolsMenu
            isDrawing={isDrawing}
            onToggleDrawing={onToggleDrawing}
            tool={drawTool}
            onSelectTool={onSelectTool}
            color={drawColor}
            onColorChange={onColorChange}
            isOverSeekBar={showSeekBar}
          />
        )}
        {canShowPanel && (
          <FileBufferButton open={activePanel === "files"} onOpenChange={changePanel("files")} />
        )}
        <UserDropdown
          meetingId={meetingId}
          userName={identity?.name || "Guest"}
          userEmail={identity?.email}
          isGuest={identity?.isGuest ?? true}
          userColor={generateAvatarColor(useAvatarUserKey(meetingId))}
          isAdmin={isAdmin}
          onLogout={onLogout}
          onOpenChange={setIsDropdownOpen}
        />
      </div>
    </section>
  );
});

function unmuteAndResume(player: MainVideoHandle | null): void {
  player?.unmute();
  if (player && !player.isPaused()) player.play();
}

/**
 * Every visit starts muted: until the viewer has heard something, the loudspeaker stays to say so. It also does while
 * the browser refuses the sound that the viewer has turned on.
 */
function useIsSoundMissed(client: RoomClient | null, hasAudio: boolean): boolean {
  const isAudible = useStreamClient(client).streamState.hasAudio;
  const isMuted = useMutedValue();
  const isRefused = useAtomValue(isSoundRefusedAtom);
  const isOwnCapture = useAtomValue(isOwnCaptureShownAtom);
  const [hasHeard, setHeard] = useState(false);
  if (!isMuted && hasAudio && !hasHeard) setHeard(true);
  return isAudible && hasAudio && isMuted && (isRefused || !hasHeard) && !isOwnCapture;
}

/** A live stream counts as having audio unless its presenter says otherwise: its track may come later. */
function useActiveStreamHasAudio(client: RoomClient | null): boolean {
  const isSentSilent = useAtomValue(isSentSilentAtom);
  const file = client instanceof DAMClient ? client : null;
  const subscribe = useCallback(
    (onChange: () => void) => {
      file?.on("hasAudioChanged", onChange);
      return () => file?.off("hasAudioChanged", onChange);
    },
    [file],
  );
  return useSyncExternalStore(subscribe, () => file?.getStream()?.hasAudio ?? !isSentSilent);
}

function useParticipantCount(): number {
  const viewers = useAtomValue(viewerTotalAtom);
  const awaiting = useAtomValue(awaitingTotalAtom);
  return viewers > 0 ? viewers + awaiting : 0;
}
