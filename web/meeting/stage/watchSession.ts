import { compactProps } from "../../analytics/compactProps";
import { MixpanelEvent } from "../../analytics/events";
import type { EventProperties } from "../../analytics/scrubEventProperties";
import { mixpanelService } from "../../analytics/service";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { janusRegionLabel } from "../../webrtc/janusRegion";

/** A shorter interruption counts as the same watch session. */
const GRACE_MS = 5000;

/** What analytics knows of the picture on the stage. */
export interface WatchedPicture {
  /** Another one is another presentation, or another kind of it. */
  watchKey: string;
  streamId: string | null;
  wsUrl?: string;
  /** What is known of the stream, for both events. */
  analytics: EventProperties;
  /** Returns the key system of a protected stream, which may be known only after its first frame. */
  getDrmSystem?(): string | undefined;
  /** False for a picture that arrives as a whole: the time until it is ready is reported, not its first frame's. */
  hasFrames?: boolean;
}

interface Place {
  roomId: string;
  meetingId: string;
}

interface Visit extends WatchedPicture, Place {
  startedAt: number;
  resumes: number;
}

interface WaitingStop {
  visit: Visit;
  send(isUnloading?: boolean): void;
  cancel(): void;
}

const regionOf = ({ wsUrl }: WatchedPicture) => (wsUrl ? janusRegionLabel(wsUrl) : undefined);

/** Counts how long the viewer watches each presentation. */
export class WatchSession {
  private visit: Visit | null = null;
  private waitingStop: WaitingStop | null = null;

  /** The key's video is on the stage. */
  start(picture: WatchedPicture & Place, timing: { startReason: string } | { waitedMs: number }): void {
    if (this.visit?.watchKey === picture.watchKey) return;
    const waiting = this.waitingStop;
    if (waiting?.visit.watchKey === picture.watchKey && waiting.visit.roomId === picture.roomId) {
      waiting.cancel();
      this.visit = { ...waiting.visit, wsUrl: picture.wsUrl, resumes: waiting.visit.resumes + 1 };
      return;
    }
    waiting?.send();
    const isOwnStream = sharedStore.get(publisherRoomIdAtom) === picture.roomId;
    const analytics = { ...picture.analytics, isOwnStream };
    this.visit = { ...picture, analytics, startedAt: Date.now(), resumes: 0 };
    mixpanelService.track(
      MixpanelEvent.MeetingRoomStartWatchingStream,
      compactProps({
        ...analytics,
        publisherRoomId: picture.roomId,
        roomId: picture.roomId,
        meetingRoomId: picture.meetingId,
        streamId: picture.streamId,
        region: regionOf(picture),
        ...("startReason" in timing
          ? timing
          : { [picture.hasFrames === false ? "timeToReadyMs" : "timeToFirstFrameMs"]: timing.waitedMs }),
      }),
      { unloading: false },
    );
  }

  /** `mayReturn`: nothing else took the place of the video yet, so that it may come back. */
  end({ mayReturn, endReason, isUnloading = false }: EndOfWatching): void {
    const { visit } = this;
    if (!visit) return;
    this.visit = null;
    this.waitingStop?.send();
    const { meetingId, roomId } = visit;
    const stop = compactProps({
      ...visit.analytics,
      publisherRoomId: roomId,
      roomId,
      meetingRoomId: meetingId,
      meetingId,
      streamId: visit.streamId,
      region: regionOf(visit),
      duration: Math.floor((Date.now() - visit.startedAt) / 1000),
      watchResumes: visit.resumes || undefined,
      drmSystem: visit.getDrmSystem?.(),
      endReason,
    });
    const track = (unloading: boolean) =>
      mixpanelService.track(MixpanelEvent.MeetingRoomStopWatchingStream, stop, { unloading });
    if (!mayReturn) {
      track(isUnloading);
      return;
    }

    const cancel = () => {
      clearTimeout(timer);
      this.waitingStop = null;
    };
    const send = (unloading = false) => {
      cancel();
      track(unloading);
    };
    const timer = setTimeout(send, GRACE_MS);
    this.waitingStop = { visit, send, cancel };
  }

  /** The page is unloading, so nothing can be sent later. */
  flush(isUnloading = false): void {
    this.waitingStop?.send(isUnloading);
  }
}

interface EndOfWatching {
  mayReturn: boolean;
  endReason?: string;
  isUnloading?: boolean;
}
