import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { cloudProviderOf } from "../../stores/cloudProviders";
import { ingestProgressPercent, isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { isSwitchingAtomRead, shownSourceAtom } from "../../stores/presentation";
import { fileNameOf, isRealTimeFile, type SelectedSource } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { perFileStreamModesAtom } from "../../streaming/store/addedFiles";
import { streamModeAtomRead } from "../../streaming/store/streamingState";

export interface Buffering {
  /** "processing" is playable already. */
  phase: "uploading" | "processing" | "failed";
  percent?: number;
}

/** How the shown source reaches the viewers, and how far its buffering has come. */
export function useBufferingState() {
  const source = useAtomValue(shownSourceAtom);
  const upload = useUploadOf(source);
  const channel = useAtomValue(channelBufferingAtom);
  const isChannel = source?.damFile?.damType === DamType.MEDIAPACKAGE;
  const buffering = isChannel ? channel : upload && bufferingOfUpload(upload);
  const streamMode = useAtomValue(streamModeAtomRead);
  const fileMode = source?.damFile ? StreamMode.DAM : StreamMode.WebRTC;
  return {
    streamMode,
    activeFileMode: source ? fileMode : streamMode,
    isBuffered: streamMode === StreamMode.DAM,
    isSwitching: useAtomValue(isSwitchingAtomRead),
    currentFileName: fileNameOf(source),
    /** Undefined if nothing is being buffered. */
    bufferingPhase: buffering?.phase,
    bufferingPercent: buffering?.percent,
    isReadyWhileBuffering: buffering?.phase === "processing",
    perFileStreamModes: useAtomValue(perFileStreamModesAtom),
  };
}

/** The queue's entry of a file. */
export function useUploadOf(source: SelectedSource | null): UploadQueueItem | undefined {
  const queue = useAtomValue(uploadQueueAtom);
  const file = source?.damFile;
  if (file?.damType === DamType.LOCAL || cloudProviderOf(file)) return findUploadOf(queue, file?.assetId);
  return queue.find(({ localFilePath }) => isRealTimeFile(source, localFilePath));
}

const channelBufferingAtom = atom((get): Buffering | undefined => {
  const assetId = get(shownSourceAtom)?.damFile?.assetId;
  const { status, progress } =
    get(mediaPackageQueueAtom).find(({ channelId }) => channelId === assetId) ?? {};
  if (!status || status === "ready") return undefined;
  if (status === "error") return { phase: "failed" };
  return {
    phase: isPlayableWhileIngesting(progress?.pushed) ? "processing" : "uploading",
    percent: ingestProgressPercent(progress?.pushed),
  };
});

function bufferingOfUpload({ status, progress, uploadDeferred }: UploadQueueItem): Buffering | undefined {
  if (uploadDeferred || status === "completed") return undefined;
  if (status === "failed") return { phase: "failed" };
  return { phase: status === "processing" ? "processing" : "uploading", percent: progress };
}
