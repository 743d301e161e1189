import { type TouchEvent, useEffect } from "react";
import { MixpanelEvent } from "../../../analytics/events";
import { mixpanelService } from "../../../analytics/service";
import {
  awaitingParticipantCountAtom,
  filteredAwaitingParticipantsAtom,
} from "../../../hosts/awaitingParticipants";
import { isMobileOrTablet } from "../../../platform/platform";
import { currentUserIdAtom } from "../../../stores/identityState";
import { useAtomValue } from "../../../stores/sharedStore";
import {
  awaitingTotalAtom,
  filteredPublishersAtom,
  filteredViewersAtom,
  hasMoreViewersAtom,
  PARTICIPANTS_PAGE_SIZE,
  type ParticipantKind,
  type ParticipantRecord,
  ParticipantType,
  participantTotalsAtom,
  useParticipantsStore,
} from "../participantsState";
import { useViewerWatchStates } from "../useViewerWatchStates";
import { AwaitingParticipantItem } from "./AwaitingParticipantItem";
import { PanelSection } from "./PanelSection";
import { ParticipantItem } from "./ParticipantItem";
import { type DecidePlaybackRequest, PlaybackRequestsSection } from "./PlaybackRequestsSection";
import { noticeText, participantRow, viewerSections } from "./panelRules";
import { useParticipantListReports } from "./useParticipantListReports";

/** Scrolling the list on a phone must not count as a touch of the page behind it. */
const keepTouchFromPage = (event: TouchEvent) => {
  if (isMobileOrTablet()) event.stopPropagation();
};

interface ParticipantsListProps {
  meetingId: string;
  isAdmin: boolean;
  search: string;
  isLoading: boolean;
  onLoadMore: (kind: ParticipantKind) => void;
  onDecidePlaybackRequest: DecidePlaybackRequest;
}

export function ParticipantsList({
  meetingId,
  isAdmin,
  search,
  isLoading,
  onLoadMore,
  onDecidePlaybackRequest,
}: ParticipantsListProps) {
  const ownId = useAtomValue(currentUserIdAtom);
  const awaiting = useAtomValue(filteredAwaitingParticipantsAtom(search));
  const awaitingLoaded = useAtomValue(awaitingParticipantCountAtom);
  const awaitingTotal = useAtomValue(awaitingTotalAtom);
  const publishers = useAtomValue(filteredPublishersAtom(search));
  const loadedViewers = useAtomValue(filteredViewersAtom(search));
  const hasMoreViewers = useAtomValue(hasMoreViewersAtom);
  const totals = useAtomValue(participantTotalsAtom);
  const watch = useViewerWatchStates(isAdmin);
  const { viewers, viewerCount, notConnected } = viewerSections({
    search,
    loaded: loadedViewers,
    searchTotal: totals.searchViewer,
    ...watch,
  });
  const hasViewers = viewers.length > 0 || (loadedViewers.length > 0 && hasMoreViewers);

  // The next page starts after the entries that pages have delivered, or it would skip a participant.
  const viewersRead = loadedViewers.filter(({ isNewcomer }) => !isNewcomer).length;

  useParticipantListReports(publishers, loadedViewers);
  const { setOffset } = useParticipantsStore();
  useEffect(() => {
    setOffset({
      publisher: publishers.length,
      viewer: viewersRead,
      awaiting: awaitingLoaded,
    });
  }, [publishers.length, viewersRead, awaitingLoaded, setOffset]);

  const loadMoreViewers = () => {
    mixpanelService.track(MixpanelEvent.MeetingRoomLoadMoreParticipants, {
      roomId: meetingId,
      currentCount: loadedViewers.length,
      loadedCount: PARTICIPANTS_PAGE_SIZE,
    });
    onLoadMore(ParticipantType.VIEWER);
  };

  const item = (participantType: ParticipantType, participant: ParticipantRecord, notConnected = false) => {
    const entry = watch.watchingByUser.get(participant.id);
    return (
      <ParticipantItem
        key={participant.id}
        {...participantRow(participant)}
        meetingId={meetingId}
        participantType={participantType}
        watching={entry !== undefined}
        notConnected={notConnected}
        notice={entry && noticeText(entry)}
        isOwn={participant.id === ownId}
        canManage={isAdmin}
      />
    );
  };

  return (
    <section
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard can't scroll a list without buttons otherwise
      tabIndex={0}
      aria-label="People"
      className="min-h-0 flex-1 touch-pan-y overflow-y-auto overscroll-contain px-2.5 pb-2 -outline-offset-2"
      onTouchStart={keepTouchFromPage}
      onTouchMove={keepTouchFromPage}
    >
      {isAdmin && <PlaybackRequestsSection onDecide={onDecidePlaybackRequest} />}
      {awaiting.length > 0 && (
        <PanelSection
          title="Waiting to join"
          count={awaiting.length}
          isLoading={isLoading}
          onLoadMore={
            !search && awaitingLoaded < awaitingTotal ? () => onLoadMore(ParticipantType.AWAITING) : undefined
          }
        >
          {awaiting.map(({ participantUUID, screenName, isGuest }) => (
            <AwaitingParticipantItem
              key={participantUUID}
              id={participantUUID}
              name={screenName}
              isGuest={isGuest === true}
            />
          ))}
        </PanelSection>
      )}
      {publishers.length > 0 && (
        <PanelSection title="Presenters" count={publishers.length}>
          {publishers.map((publisher) => item(ParticipantType.PUBLISHER, publisher))}
        </PanelSection>
      )}
      {hasViewers && (
        <PanelSection
          title="Viewers"
          count={viewerCount}
          isLoading={isLoading}
          onLoadMore={hasMoreViewers ? loadMoreViewers : undefined}
        >
          {viewers.map((viewer) => item(ParticipantType.VIEWER, viewer))}
        </PanelSection>
      )}
      {notConnected.length > 0 && (
        <PanelSection title="Not connected" count={notConnected.length}>
          {notConnected.map((viewer) => item(ParticipantType.VIEWER, viewer, true))}
        </PanelSection>
      )}
      {search && awaiting.length + publishers.length + notConnected.length === 0 && !hasViewers && (
        <p role="status" className="py-8 text-center text-ink-muted">
          No participant found
        </p>
      )}
    </section>
  );
}
