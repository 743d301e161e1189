import type { DesktopApi } from "../../src/shared/desktopApi";
import type { StreamingStatus } from "../../src/shared/streamingStatus";
import { forensicFlagFromSeat } from "../analytics/damPublishProps";
import { MixpanelEvent } from "../analytics/events";
import {
  endLivePublish,
  type LivePublishEndReason,
  startLivePublish,
  takeLivePublish,
} from "../analytics/livePublishes";
import {
  makeNativePublishPropsRefresher,
  nativePublishAnalyticsProps,
} from "../analytics/nativePublishProps";
import { tagPublishFailure } from "../analytics/publishFailures";
import { mixpanelService } from "../analytics/service";
import { apiErrorCode, apiErrorStatus, isApiError, isForbiddenOrNotFound } from "../api/errors";
import type { PublisherSeat, PublisherSeatLock } from "../api/types";
import { delay } from "../lib/delay";
import { securityFlagsForOption } from "../policy/deliveryOptions";
import { forensicActiveAtom, hardwareDrmActiveAtom } from "../policy/securityState";
import { publisherRoomIdAtom, streamingStatusAtom } from "../stores/activityState";
import { currentUserIdAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { isCrossWorkspaceCancel, StreamingError, StreamingErrorCode } from "../stores/vocabulary";
import { currentOrganizationIdAtom, currentWorkspaceSlugAtom } from "../stores/workspaceState";
import { getStreamBlockMessage } from "../ui/streamBlockMessage";
import { ENGINE_DELIVERY, type EngineSource } from "./protectionBlock";
import { reportNativeAddonError } from "./reportNativeAddonError";
import { type PublishRoute, startPublishingPayload } from "./startPublishingPayload";
import { pendingStopRecord, serverUrlRecord } from "./store/publisherRecords";
import { beginUserStop } from "./store/streamingGuards";
import { hdrEnabledAtom } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";

/** Viewers should see the end before the video stops, but a silent service must not keep it going. */
const SEAT_RELEASE_HEAD_START_MS = 2_000;

export type PublishEngine = Pick<
  DesktopApi["streaming"],
  "getStatus" | "startJanusPublishing" | "stopJanusPublishing" | "clearSource"
>;

export interface SeatRelease {
  /** The page goes, and the request must outlive it. */
  isUnloading?: boolean;
  /** Taken over another connection than today's, for which the service would refuse to free it. */
  isLeftOver?: boolean;
}

export interface PublisherDeps {
  /** Undefined outside the desktop app. */
  engine: () => PublishEngine | undefined;
  lockSeat: (request: PublisherSeatLock) => Promise<PublisherSeat>;
  /** Names the room, so that a seat taken meanwhile stays taken. */
  releaseSeat: (roomId: string, release: SeatRelease) => Promise<void>;
  findRoute: () => Promise<PublishRoute>;
  startUrl: () => Promise<string | null>;
  announceSource: () => void;
  /** To the room of the moment. */
  sendWatermark: () => void;
  warn: (title: string, body: string) => void;
  /** The session has ended elsewhere. */
  askToSignIn: () => void;
}

/** The presenter has already been told why. */
export class SurfacedStreamingError extends StreamingError {
  readonly blockSurfaced = true;
}

function webrtcError(message: string, cause?: unknown): StreamingError {
  return new StreamingError(message, StreamingErrorCode.WEBRTC_FAILURE, true, { cause });
}

function forgetRoom(roomId: string): void {
  if (sharedStore.get(publisherRoomIdAtom) !== roomId) return;
  streamingStoreActions.setPublisherRoomId(null);
  streamingStoreActions.setMeetingWithRoles(null);
  serverUrlRecord.write(null);
}

export function createStreamingConnection(deps: PublisherDeps) {
  /**
   * Releases the publisher seat. Returns the error instead of throwing; the stored record stays until the
   * release succeeds.
   */
  async function giveBackSeat(roomId: string, release: SeatRelease = {}): Promise<unknown> {
    pendingStopRecord.write(roomId);
    forgetRoom(roomId);
    try {
      await deps.releaseSeat(roomId, release);
    } catch (error) {
      if (!isForbiddenOrNotFound(error)) {
        console.warn("[useStreamingConnection] The seat could not be released:", error);
        return error;
      }
    }
    if (pendingStopRecord.read() === roomId) pendingStopRecord.write(null);
    return null;
  }

  /** Doesn't wait for a service that is silent: the release goes on by itself. */
  async function giveBackSoon(roomId: string): Promise<{ released: Promise<unknown> }> {
    const released = giveBackSeat(roomId);
    await Promise.race([released, delay(SEAT_RELEASE_HEAD_START_MS)]);
    return { released };
  }

  async function stopEngine(): Promise<void> {
    const answer = await deps.engine()?.stopJanusPublishing();
    if (!answer || answer.success) return;
    reportNativeAddonError("stopJanusPublishing", answer);
    throw webrtcError(answer.error || "Failed to stop streaming");
  }

  function seatRequest(sourceKind: EngineSource): PublisherSeatLock {
    return {
      sourceType: sourceKind,
      source: deps.engine() ? "desktop" : "meeting-room",
      ...securityFlagsForOption(ENGINE_DELIVERY[sourceKind], {
        drm: false,
        forensic: sharedStore.get(forensicActiveAtom),
      }),
      drmHardware: sharedStore.get(hardwareDrmActiveAtom),
      organizationId: sharedStore.get(currentOrganizationIdAtom),
      workspaceSlug: sharedStore.get(currentWorkspaceSlugAtom),
    };
  }

  async function publish(roomId: string, seat: PublisherSeat, signal: AbortSignal): Promise<void> {
    const engine = deps.engine();
    if (!engine || !seat.server?.wsUrl) throw webrtcError("Janus server information unavailable");
    const [route, startUrl] = await Promise.all([deps.findRoute(), deps.startUrl()]);
    signal.throwIfAborted();
    const payload = startPublishingPayload({
      roomId,
      seat,
      route,
      startUrl,
      userId: sharedStore.get(currentUserIdAtom),
      hdrEnabled: sharedStore.get(hdrEnabledAtom),
    });
    const serverUrl = seat.server.wsUrl;
    serverUrlRecord.write(serverUrl);
    mixpanelService.track(MixpanelEvent.DesktopConnecting, { roomId, serverUrl });
    const answer = await engine.startJanusPublishing(payload);
    signal.throwIfAborted();
    if (!answer.success) {
      reportNativeAddonError("startJanusPublishing", answer, { roomId });
      throw webrtcError(answer.error || "Failed to start streaming");
    }
  }

  function explainRefusal(error: unknown): StreamingError {
    if (error instanceof StreamingError) return error;
    const status = apiErrorStatus(error);
    if (status === 401) {
      deps.askToSignIn();
    } else if (status === 403) {
      const reason = isApiError(error) ? error.response?.data?.reason : undefined;
      const { title, body } = getStreamBlockMessage(
        apiErrorCode(error) ?? "",
        typeof reason === "string" ? { reason } : undefined,
      );
      deps.warn(title, body);
    } else {
      return webrtcError("Failed to start streaming", error);
    }
    return new SurfacedStreamingError("Failed to start streaming", StreamingErrorCode.WEBRTC_FAILURE, true, {
      cause: error,
    });
  }

  return {
    giveBackSeat,

    /**
     * Takes the seat and has the engine publish into its room. A start that fails, or is aborted, leaves
     * neither a seat nor a publish behind.
     */
    async startConnection(
      status: StreamingStatus | null,
      sourceKind: EngineSource,
      signal: AbortSignal,
    ): Promise<void> {
      let roomId: string | undefined;
      try {
        const request = seatRequest(sourceKind);
        const seat = await deps.lockSeat(request);
        roomId = String(seat.video_room_id);
        signal.throwIfAborted();
        // Known from here on, so that a stop, a notice or the next launch finds it.
        streamingStoreActions.setPublisherRoomId(roomId);
        // Viewers can see the video before the engine says that it has started.
        deps.sendWatermark();
        streamingStoreActions.setMeetingWithRoles(seat.meetingWithRoles);
        mixpanelService.setMeetingIdFromSeat(seat.meetingWithRoles);
        await publish(roomId, seat, signal);

        const context = {
          sourceType: sourceKind,
          roomId,
          forensicWatermarkEnabled: forensicFlagFromSeat(seat, request.forensicWatermarkEnabled),
        };
        startLivePublish("webrtc", nativePublishAnalyticsProps(status, context), {
          refresh: makeNativePublishPropsRefresher(context),
        });
        deps.announceSource();
        mixpanelService.track(MixpanelEvent.DesktopConnected, { roomId });
      } catch (error) {
        if (roomId) {
          mixpanelService.setMeetingIdFromSeat(null);
          // The engine may have begun although its response was lost.
          await Promise.all([giveBackSoon(roomId), stopEngine().catch(() => {})]);
        }
        if (signal.aborted || isCrossWorkspaceCancel(error)) throw error;
        const failure = explainRefusal(error);
        tagPublishFailure(failure, { stage: roomId ? "connect" : "lock", roomId });
        throw failure;
      }
    },

    /** Ends the publish whatever the service responds: nothing is sent once the presenter has pressed Stop. */
    async stopConnection(endReason: LivePublishEndReason = "stop"): Promise<void> {
      const roomId = sharedStore.get(publisherRoomIdAtom);
      const endUserStop = beginUserStop();
      const { source, output } = sharedStore.get(streamingStatusAtom);
      const record = takeLivePublish("webrtc");
      if (record) {
        endLivePublish(record, {
          endReason,
          extra: {
            ...(output?.video?.fps && { endOutputFps: output.video.fps }),
            ...(output?.video?.bitrate && { endOutputBitrate: output.video.bitrate }),
            ...(source?.video?.type && { endSourceType: source.video.type }),
          },
        });
      }
      try {
        const release = roomId ? await giveBackSoon(roomId) : undefined;
        await stopEngine().catch((error) => {
          // The next launch tries again.
          if (roomId) pendingStopRecord.write(roomId);
          throw error;
        });
        if (roomId) mixpanelService.track(MixpanelEvent.DesktopDisconnected, { roomId, reason: "user" });
        const failure = await release?.released;
        if (failure)
          throw webrtcError("The picture has stopped, but your seat could not be released", failure);
      } finally {
        endUserStop();
      }
    },
  };
}
