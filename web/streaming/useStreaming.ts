import type { StreamingStatus } from "../../src/shared/streamingStatus";
import type { LivePublishEndReason } from "../analytics/mediaAnalytics";
import type { DamSeatOptions } from "../api/meetingApi";
import { isMirisStreamingAtom, publisherRoomIdAtom } from "../stores/activityState";
import { selectedSourceAtom } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { SourceType, StreamMode } from "../stores/vocabulary";
import { ownSeat } from "./seat/ownSeat";
import { nothingSelected, START_FAILED_TEXT, webrtcError } from "./seat/publisherSeat";
import { setPublisherRoomId, setSelectedSource } from "./store/presentationSetters";
import { clearLoadingIfDirection, setIsLoading } from "./store/presentationWork";
import { type BufferedSource, restoreFile } from "./store/publisherRecords";
import { setModeSwitchInProgress } from "./store/streamingGuards";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { streaming } from "./streaming";

/* Presenting, for components. Each hook is a view of `streaming` or of its store, and keeps nothing itself. */

export const useStreaming = (): typeof streaming => streaming;

type StreamingActions = Pick<
  typeof streaming,
  "startStreaming" | "stopStreaming" | "toggleStreaming" | "resetStreaming" | "clearSource"
>;
export const useStreamingActions = (): StreamingActions => streaming;

/** @public */
export const useSelectSource = (): typeof streaming.selectSource => streaming.selectSource;

/**
 * Moves a file between real-time and buffered delivery.
 *
 * @public
 */
export const useSwitchMode = (): typeof streaming.switchMode => streaming.switchMode;

interface SceneChoice {
  mirisAssetUuid: string;
  mirisAssetName?: string;
}

const sceneActions = {
  async selectMirisSource({ mirisAssetUuid, mirisAssetName }: SceneChoice): Promise<{ success: boolean }> {
    const id = mirisAssetUuid.trim();
    if (!id) return { success: false };
    const name = mirisAssetName?.trim() || undefined;
    return streaming.selectSource({ type: SourceType.Miris, mirisAssetUuid: id, mirisAssetName: name });
  },

  /** Resolves with whether a scene was live. */
  async stopMirisWhenLeaving(sourceType: string): Promise<boolean> {
    if (sourceType !== SourceType.Miris || !sharedStore.get(isMirisStreamingAtom)) return false;
    await streaming.stopStreaming("switch").catch((error: unknown) => {
      console.warn("[useSelectMirisSource] The scene left a trace:", error);
    });
    return true;
  },
};
export const useSelectMirisSource = (): typeof sceneActions => sceneActions;

const connection = {
  /** Presents what the engine shows, or a stored file. */
  async startConnection(
    status: StreamingStatus | null,
    sourceType: string | null,
    streamType?: StreamMode,
    damOptions?: DamSeatOptions,
  ) {
    if (status) streaming.takeStatus(status);
    const isStored = streamType === StreamMode.DAM;
    if (isStored ? !damOptions : !sourceType) throw nothingSelected();
    if (damOptions && sharedStore.get(selectedSourceAtom)?.damFile?.assetId !== damOptions.assetId) {
      const damFile = restoreFile(damOptions.assetId, damOptions.damType);
      setSelectedSource({ type: SourceType.DAM, damFile });
    }
    await streaming.startStreaming({ pipeline: isStored ? "buffered" : "engine" });
    const roomId = sharedStore.get(publisherRoomIdAtom);
    // Stopped meanwhile.
    if (!roomId) throw webrtcError(START_FAILED_TEXT);
    return { roomId, serverInfo: isStored ? null : streaming.seat.publisherServerInfo() };
  },

  stopConnection: (_status?: StreamingStatus | null, _sourceType?: string, reason?: LivePublishEndReason) =>
    streaming.stopStreaming(reason),

  async releasePublisherSeat(isUnloading = false): Promise<void> {
    const { failure } = await ownSeat.release({ isUnloading });
    if (failure) throw failure;
  },

  publisherServerInfo: streaming.seat.publisherServerInfo,
};
/** @public */
export const useStreamingConnection = (): typeof connection => connection;

const storeActions = {
  ...streamingStoreActions,
  // Also ends a presentation whose source the engine has lost.
  setStreamingStatus: streaming.takeStatus,
  setIsLoading,
  clearLoadingIfDirection,
  setSelectedSource,
  setPublisherRoomId: (roomId: string | null, buffered?: BufferedSource) =>
    setPublisherRoomId(
      roomId,
      buffered && { type: SourceType.DAM, damFile: restoreFile(buffered.assetId, buffered.damType) },
    ),
  setModeSwitchInProgress,
};
export const useStreamingStoreActions = (): typeof storeActions => storeActions;

/** @public */
export const useSetStreamingStatus = (): typeof streaming.takeStatus => streaming.takeStatus;
