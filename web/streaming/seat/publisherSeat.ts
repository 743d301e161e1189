import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { tagPublishFailure } from "../../analytics/publishFailures";
import { mixpanelService } from "../../analytics/service";
import { apiErrorCode, apiErrorStatus, isApiError, NO_CONNECTION_TEXT } from "../../api/errors";
import type { PublisherSeat, PublisherSeatLock, SeatSource } from "../../api/meetingApi";
import { delay } from "../../lib/delay";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import type { DeliveryOption } from "../../policy/deliveryOptions";
import { hardwareDrmActiveAtom } from "../../policy/securityState";
import { heldRoomAtom } from "../../stores/activityState";
import { ownPresentationAtom, ownStreamLiveAtom } from "../../stores/meetingRoomState";
import type { PipelineName, SelectedSource } from "../../stores/selectedSource";
import { SEAT_RELEASE_WAIT_MS } from "../../stores/serviceDelays";
import { sharedStore } from "../../stores/sharedStore";
import { presentingWorkspaceAtom } from "../../stores/workspaceState";
import { getStreamBlockMessage } from "../../ui/streamBlockMessage";
import { janusRegionFromUrl } from "../../webrtc/janusRegion";
import { protectionBlock, takeStartProtection } from "../protectionBlock";
import { forgetRoom, setPublisherRoomId } from "../store/presentationSetters";
import { streamingStoreActions } from "../store/streamingStoreActions";
import { isStartDeclined, StartDeclinedError, StreamingError, StreamingErrorCode } from "../streamingErrors";
import { askAtStart, startPage } from "./askAtStart";
import { confirmOtherMeetings, isBoundToOtherTab } from "./confirmOtherMeetings";
import { confirmWithoutDrm, losesDrm } from "./confirmWithoutDrm";
import { isOutage } from "./deployment";
import type { HeldSeat } from "./heldSeat";
import { listedSourceOf, type SeatRecord } from "./seatRecord";
import type { SeatRelease } from "./seatReleases";

export interface SeatDeps {
  /** The page's record of its seat. */
  held: HeldSeat<PublisherSeatLock, never>;
  /** Sends it to the current room. */
  sendWatermark: () => void;
  warn: (title: string, body: string) => void;
  showError: (title: string, body: string) => void;
  /** The presentation has ended, but the service takes the room for live until its seat lapses. */
  tellSeatKept: () => void;
  /** The session has ended elsewhere. */
  askToSignIn: () => void;
}

/** What a pipeline needs of the seat in order to go live. */
export interface SeatStart {
  /** Checked against the protection that the presenter has switched on. */
  option: DeliveryOption;
  request: Omit<PublisherSeatLock, "source"> & { source?: PublisherSeatLock["source"] };
  pipeline: PipelineName;
  /** None for a capture that was picked in a meeting. */
  source?: SelectedSource;
  /** Ends what is sent, once the seat is another presentation's. */
  close?(): unknown;
  /** Runs once the room is stored. */
  goLive(roomId: string, seat: PublisherSeat): Promise<void> | void;
  /** Undoes a `goLive` that failed or was aborted. */
  undo?(): Promise<unknown>;
}

/** The presenter has already been told why. */
export class SurfacedStreamingError extends StreamingError {
  readonly blockSurfaced = true;
}

export function webrtcError(message: string, cause?: unknown): StreamingError {
  return new StreamingError(message, StreamingErrorCode.WEBRTC_FAILURE, true, { cause });
}

export const START_FAILED_TEXT = "Failed to start streaming";

export const nothingSelected = () =>
  new StreamingError("No streaming source selected", StreamingErrorCode.INVALID_STATE);

/** The seat names no gateway to publish to. */
export const gatewayUnknown = () => webrtcError("Janus server information unavailable");

/** How the service knows this page. */
export const seatSource = (): SeatSource => (getDesktopBridge() ? "desktop" : "meeting-room");

/** What every request for the seat says of the page and its workspace. */
export const seatContext = () => ({
  source: seatSource(),
  drmHardware: sharedStore.get(hardwareDrmActiveAtom),
  ...sharedStore.get(presentingWorkspaceAtom),
});

const NO_ROOM_TEXT = "No room assigned for this stream";
const NO_ROOM_TEXTS: Partial<Record<PipelineName, string>> = {
  buffered: "Failed to start DAM stream: no roomId returned",
  scene: "No room assigned for Miris stream",
};

/** What was turned on by hand holds only for its own device, and a start here ends the presentation there. */
export async function confirmLessProtected(
  isDrm: boolean,
  isForensic: boolean,
  signal: AbortSignal,
): Promise<void> {
  const own = sharedStore.get(ownPresentationAtom);
  if (isDrm || !(own?.isDrm || (own?.isForensic && !isForensic))) return;
  const lost = own.isDrm ? "DRM" : "the forensic watermark";
  const question = {
    title: `Start without ${lost}?`,
    text: `What you present from another window or device is protected with ${lost}. Here, ${lost} is off.`,
    confirmLabel: `Start without ${lost}`,
  };
  await askAtStart(question, new StartDeclinedError(), signal);
}

/** For the log. `isLate` once the video has stopped. */
function releaseFailedText(pipeline: PipelineName | undefined, isLate: boolean): string {
  if (pipeline === "scene") return "[useMirisStreamActions] releasePublisherSeat failed:";
  if (pipeline !== "screenshare") return "[useStreamingActions] Failed to release publisher seat:";
  return isLate
    ? "[WhipScreenshare] Publisher seat release refused late:"
    : "[WhipScreenshare] Failed to release publisher seat:";
}

/** The publisher seat: every pipeline takes it to go live, and gives it back to stop. */
export function createPublisherSeat(deps: SeatDeps) {
  let serverInfo: (PublisherSeat["server"] & { roomId: string }) | null = null;

  async function release(roomId: string): Promise<SeatRelease> {
    const record = deps.held.record();
    if (record) return record.roomId === roomId ? deps.held.release() : { failure: null };
    // A file that another page of the presenter shows was joined from the service's list, which names only the room. The
    // room of a presentation that has lost its seat may be another device's.
    const joined = sharedStore.get(heldRoomAtom);
    if (joined?.roomId !== roomId || joined.pipeline !== "buffered") return { failure: null };
    forgetRoom(roomId);
    return deps.held.releaseListed(roomId);
  }

  /** Releases the seat, without waiting for a service that is silent. `tellKept` also hears of a later failure. */
  async function giveBack(roomId: string, tellKept: (failure: unknown) => void): Promise<void> {
    const pipeline = deps.held.record()?.pipeline;
    let isLate = false;
    const released = release(roomId).then(({ failure }) => {
      if (failure === null) return;
      console.warn(releaseFailedText(pipeline, isLate), failure);
      tellKept(failure);
    });
    // Viewers should see the end before the video stops.
    await Promise.race([released, delay(SEAT_RELEASE_WAIT_MS)]);
    isLate = true;
  }

  /** For a video that this device sends: it ends whatever the service answers. */
  const giveBackOwn = (roomId: string) =>
    // After an outage the seat is released again, and the presenter has nothing to know or do.
    giveBack(roomId, (failure) => isOutage(failure) || deps.tellSeatKept());

  /** Tells the presenter, and throws, when the service doesn't apply a protection that was asked for. */
  function requireProtection({ pipeline, request }: SeatStart, seat: PublisherSeat): void {
    // A seat that doesn't mention the protection has it. But the media server encrypts only what the seat says it does.
    const { drm_effective: drm } = seat;
    const isEncrypted = pipeline === "screenshare" ? drm === true : drm !== false;
    const isMarkMissing = request.forensicWatermarkEnabled && seat.forensic_watermark_enabled === false;
    const isDrmMissing = request.drmEnabled && !isEncrypted;
    if (!isDrmMissing && !isMarkMissing) return;
    const { title, body } = getStreamBlockMessage(isDrmMissing ? "drm_not_applied" : "forensic_not_applied");
    deps.warn(title, body);
    throw new SurfacedStreamingError(title, StreamingErrorCode.INVALID_STATE);
  }

  function explainRefusal(error: unknown, pipeline: PipelineName): StreamingError {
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
      const tell = pipeline === "browser" ? deps.showError : deps.warn;
      tell(title, body);
    } else {
      return webrtcError(isApiError(error) && error.isSilent ? NO_CONNECTION_TEXT : START_FAILED_TEXT, error);
    }
    return new SurfacedStreamingError(START_FAILED_TEXT, StreamingErrorCode.WEBRTC_FAILURE, true, {
      cause: error,
    });
  }

  /** Takes the seat and goes live in its room. A start that fails, or is aborted, leaves no seat behind. */
  async function startConnection(start: SeatStart, signal: AbortSignal): Promise<void> {
    const assetId = start.request.damOptions?.assetId;
    const block = protectionBlock(start.option, assetId);
    if (block) {
      deps.warn(block.title, block.body);
      throw new SurfacedStreamingError(block.title, StreamingErrorCode.INVALID_STATE);
    }
    const isReplacement = deps.held.record() !== null || startPage.isReplacing();
    if (!isReplacement && (await isBoundToOtherTab()))
      throw new SurfacedStreamingError(START_FAILED_TEXT, StreamingErrorCode.INVALID_STATE);
    signal.throwIfAborted();
    const noteProtection = takeStartProtection(assetId);
    const isTakeover = !isReplacement && sharedStore.get(ownStreamLiveAtom);
    const { drmEnabled, forensicWatermarkEnabled } = start.request;
    const isDrm = drmEnabled || isDrmMediaPackageAsset(assetId);
    if (isTakeover) await confirmLessProtected(isDrm, forensicWatermarkEnabled, signal);
    const film = start.source?.damFile;
    if (!isDrm && film && losesDrm(film)) await confirmWithoutDrm(film, signal);
    let record: SeatRecord | null = null;
    try {
      const presentation = {
        pipeline: start.pipeline,
        source: listedSourceOf(start.pipeline, start.source),
        close: start.close,
      };
      const seat = await deps.held.take({ ...seatContext(), ...start.request }, presentation, signal);
      record = deps.held.record();
      signal.throwIfAborted();
      if (!record) throw webrtcError(NO_ROOM_TEXTS[start.pipeline] ?? NO_ROOM_TEXT);
      const { roomId } = record;
      noteProtection();
      requireProtection(start, seat);
      streamingStoreActions.setMeetingWithRoles(seat.meetingWithRoles);
      // What is live is seen there already.
      if (!isReplacement) await confirmOtherMeetings(isTakeover, signal);
      setPublisherRoomId(roomId, start.source, start.pipeline);
      // Viewers can see the video before the pipeline says that it has started.
      deps.sendWatermark();
      serverInfo = { ...seat.server, roomId };
      streamingStoreActions.setPublisherServerRegion(janusRegionFromUrl(seat.server?.wsUrl ?? "") ?? null);
      mixpanelService.setMeetingIdFromSeat(seat.meetingWithRoles);
      await start.goLive(roomId, seat);
    } catch (error) {
      if (record) {
        // A stopped start can fail late, when another one is live.
        if (deps.held.record() === record) {
          mixpanelService.setMeetingIdFromSeat(null);
          const isOwnEnd =
            signal.aborted || error instanceof SurfacedStreamingError || isStartDeclined(error);
          if (isOwnEnd) void deps.held.release();
          // Perhaps another device has taken the seat, and that was why.
          else deps.held.lose();
        }
        await start.undo?.().catch(() => {});
      }
      if (signal.aborted || isStartDeclined(error)) throw error;
      const failure = explainRefusal(error, start.pipeline);
      tagPublishFailure(failure, { stage: record ? "connect" : "lock", roomId: record?.roomId });
      throw failure;
    }
    // Sent again: the service may accept it only for a room that has a presenter.
    deps.sendWatermark();
  }

  return {
    startConnection,
    giveBack,
    giveBackOwn,
    /** The gateway that the last start was given. */
    publisherServerInfo: () => serverInfo,
  };
}

export type Seat = ReturnType<typeof createPublisherSeat>;
