import type { DesktopApi } from "../../../src/shared/desktopApi";
import { forensicFlagFromSeat } from "../../analytics/damPublishProps";
import { MixpanelEvent } from "../../analytics/events";
import {
  endLivePublish,
  endLivePublishes,
  type LivePublishEndReason,
  takeLivePublish,
} from "../../analytics/mediaAnalytics";
import { mixpanelService } from "../../analytics/service";
import type { PublisherSeat } from "../../api/meetingApi";
import { securityFlagsForOption } from "../../policy/deliveryOptions";
import { forensicActiveAtom } from "../../policy/securityState";
import { publisherRoomIdAtom, streamingStatusAtom } from "../../stores/activityState";
import { currentUserIdAtom } from "../../stores/identityState";
import { pipelineOf, type SelectedSource, selectedSourceAtom } from "../../stores/selectedSource";
import { atom, sharedStore } from "../../stores/sharedStore";
import { ENGINE_DELIVERY } from "../protectionBlock";
import { reportNativeAddonError } from "../reportNativeAddonError";
import {
  gatewayUnknown,
  nothingSelected,
  type Seat,
  START_FAILED_TEXT,
  SurfacedStreamingError,
  webrtcError,
} from "../seat/publisherSeat";
import { isEngineOnFile } from "../sources";
import { isNativePublishActiveAtom } from "../store/liveState";
import { forgetLostFilm, lostFilmPosition } from "../store/lostFilm";
import { followEngine } from "../store/nextState";
import { serverUrlRecord } from "../store/publisherRecords";
import { beginUserStop } from "../store/streamingGuards";
import { hdrEnabledAtom, playbackStateAtom } from "../store/streamingState";
import { StreamingError, StreamingErrorCode } from "../streamingErrors";
import { type EngineSelectDeps, selectInEngine, startEnginePublishRecord } from "./engineSelection";
import type { Pipeline, StartOptions } from "./pipeline";
import { type PublishRoute, startPublishingPayload } from "./startPublishingPayload";

type Engine = DesktopApi["streaming"];

const isCaptured = (type: string | undefined): type is keyof typeof ENGINE_DELIVERY =>
  type !== undefined && Object.hasOwn(ENGINE_DELIVERY, type);

export interface EngineDeps extends EngineSelectDeps {
  findRoute: () => Promise<PublishRoute>;
  startUrl: () => Promise<string | null>;
}

/** Screens, windows, Premiere and real-time files: the desktop engine publishes them through the gateway. */
export function createEnginePipeline(deps: EngineDeps, seat: Seat): Pipeline {
  async function stopEngine(): Promise<void> {
    const answer = await deps.engine()?.stopJanusPublishing();
    if (!answer || answer.success) return;
    reportNativeAddonError("stopJanusPublishing", answer);
    throw webrtcError(answer.error || "Failed to stop streaming");
  }

  async function publish(roomId: string, granted: PublisherSeat, signal: AbortSignal): Promise<void> {
    const engine = deps.engine();
    if (!engine || !granted.server?.wsUrl) throw gatewayUnknown();
    const [route, startUrl] = await Promise.all([deps.findRoute(), deps.startUrl()]);
    signal.throwIfAborted();
    const payload = startPublishingPayload({
      roomId,
      seat: granted,
      route,
      startUrl,
      userId: sharedStore.get(currentUserIdAtom),
      hdrEnabled: sharedStore.get(hdrEnabledAtom),
    });
    const serverUrl = granted.server.wsUrl;
    serverUrlRecord.write(serverUrl);
    forgetLostFilm();
    mixpanelService.track(MixpanelEvent.DesktopConnecting, { roomId, serverUrl });
    const answer = await engine.startJanusPublishing(payload);
    signal.throwIfAborted();
    if (!answer.success) {
      reportNativeAddonError("startJanusPublishing", answer, { roomId });
      throw webrtcError(answer.error || START_FAILED_TEXT);
    }
  }

  /** Another presentation has the seat. */
  async function makeWay(): Promise<void> {
    // The gateway hangs up too, as its room has ended.
    const endUserStop = beginUserStop();
    endPublishRecords(null, "switch");
    await stopEngine().finally(endUserStop);
  }

  async function start(source: SelectedSource | null, options: StartOptions): Promise<void> {
    const { signal, isRestart, openLate } = options;
    const engine = deps.engine();
    if (engine && source?.filePath && !openLate) await holdFile(engine, source.filePath, isRestart);
    // A status that was pushed before the latest selection may still name no source, or the former one.
    let status = (await engine?.getStatus()) ?? null;
    const captured = openLate ? undefined : status?.source?.video?.type;
    const sourceType = [captured, source?.type].find(isCaptured);
    if (!sourceType) throw nothingSelected();
    const option = ENGINE_DELIVERY[sourceType];
    const flags = securityFlagsForOption(option, {
      drm: false,
      forensic: sharedStore.get(forensicActiveAtom),
    });
    await seat.startConnection(
      {
        pipeline: "engine",
        source: (openLate ? source : followEngine(source, status?.source?.video ?? {})) ?? undefined,
        option,
        request: { sourceType, ...flags },
        close: makeWay,
        async goLive(roomId, granted) {
          if (openLate) {
            if (!(await openLate()))
              throw new SurfacedStreamingError(START_FAILED_TEXT, StreamingErrorCode.INVALID_STATE);
            status = (await engine?.getStatus()) ?? null;
          }
          await publish(roomId, granted, signal);
          const forensicWatermarkEnabled = forensicFlagFromSeat(granted, flags.forensicWatermarkEnabled);
          startEnginePublishRecord(status, { sourceType, roomId, forensicWatermarkEnabled });
          deps.announceSource();
          mixpanelService.track(MixpanelEvent.DesktopConnected, { roomId });
        },
        // The engine may have begun although its response was lost.
        undo: stopEngine,
      },
      signal,
    );
  }

  /** Ends the publish whatever the service responds: nothing is sent once the presenter has pressed Stop. */
  async function stopConnection(endReason: LivePublishEndReason): Promise<void> {
    const roomId = sharedStore.get(publisherRoomIdAtom);
    const endUserStop = beginUserStop();
    const isFile = sharedStore.get(streamingStatusAtom).source?.video?.type === "file";
    // Stop rewinds a film. One that was lost stays where viewers lost it, and must not play on for the presenter alone.
    const isStopped = endReason === "stop";
    const restsAt = isStopped ? 0 : lostFilmPosition();
    endPublishRecords(roomId, endReason);
    try {
      if (roomId) await seat.giveBackOwn(roomId);
      await stopEngine();
      if (roomId) mixpanelService.track(MixpanelEvent.DesktopDisconnected, { roomId, reason: "user" });
      if (isFile && (roomId || !isStopped)) await restFile(deps.engine(), restsAt);
    } finally {
      endUserStop();
    }
  }

  return {
    name: "engine",
    stateAtom: atom((get) => {
      if (get(isNativePublishActiveAtom)) return "live";
      const source = get(selectedSourceAtom);
      return deps.engine() && source && pipelineOf(source) === "engine" ? "ready" : "idle";
    }),
    select: (source, context) => selectInEngine(deps, source, context),
    release: async () => void (await deps.engine()?.clearSource()),
    start,
    stop: stopConnection,
  };
}

/**
 * Makes the engine show this file, paused: the room starts where the preview stands. The engine opens it anew, as it may
 * have been exported again since it was selected.
 */
async function holdFile(engine: Engine, filePath: string, isRestart: boolean): Promise<void> {
  if (!isRestart) {
    const video = (await engine.getStatus())?.source?.video;
    const isKnown = isEngineOnFile(video, filePath) && Number.isFinite(video?.playback?.currentTime);
    const playback = isKnown ? video?.playback : undefined;
    const { success, error } = await engine.selectFileSource(filePath);
    if (!success) {
      throw new StreamingError(error || "Failed to select file source", StreamingErrorCode.INVALID_STATE);
    }
    if (playback?.currentTime) await engine.seekTo(playback.currentTime);
    if (playback?.isLooping) await engine.setLoop(true);
  }
  if (sharedStore.get(playbackStateAtom)?.isPlaying) await engine.pausePlayback();
}

/** Without a position it stays where it is. */
async function restFile(engine: Engine | undefined, position: number | undefined): Promise<void> {
  try {
    await engine?.pausePlayback();
    if (position !== undefined) await engine?.seekTo(position);
  } catch (error) {
    console.warn("[useStreamingActions] The file could not be paused:", error);
  }
}

function endPublishRecords(roomId: string | null, endReason: LivePublishEndReason): void {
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
  // A room that has lost its buffered file is stopped through this pipeline too.
  if (roomId) endLivePublishes({ roomId, kinds: ["dam"], endReason });
}
