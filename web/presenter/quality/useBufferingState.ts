import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { isSameName } from "../../lib/fileNames";
import { cloudProviderOf } from "../../stores/cloudProviders";
import { ingestProgressPercent, isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { shownSourceAtom } from "../../stores/presentation";
import { fileNameOf, type SelectedSource } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType, StreamMode } from "../../stores/vocabulary";
import { perFileStreamModesAtom, streamModeAtomRead } from "../../streaming/store/streamingState";

export interface Buffering {
  /** "processing" is playable already. */
  phase: "uploading" | "processing" | "failed";
  percent?: number;
}

/** How the shown source is delivered, and how far its buffering has come; no `buffering` when there is none. */
export function useBufferingState(): { activeFileMode: StreamMode; buffering?: Buffering } {
  const source = useAtomValue(shownSourceAtom);
  const streamMode = useAtomValue(streamModeAtomRead);
  const name = fileNameOf(source);
  const isBuffered =
    useAtomValue(perFileStreamModesAtom).get(name ?? "") === StreamMode.DAM || source?.type === "dam";
  const upload = useUploadOf(source);
  const channel = useAtomValue(channelBufferingAtom);
  const sourceMode = isBuffered ? StreamMode.DAM : StreamMode.WebRTC;
  const isChannel = source?.damFile?.damType === DamType.MEDIAPACKAGE;
  return {
    activeFileMode: source ? sourceMode : streamMode,
    buffering: isChannel ? channel : upload && bufferingOfUpload(upload),
  };
}

/** The queue's entry of a file. What has the name of a stored film can be another cut. */
export function useUploadOf(source: SelectedSource | null): UploadQueueItem | undefined {
  const queue = useAtomValue(uploadQueueAtom);
  const file = source?.damFile;
  if (file?.damType === DamType.LOCAL || cloudProviderOf(file)) return findUploadOf(queue, file?.assetId);
  const name = fileNameOf(source);
  return queue.find((item) => isSameName(name, item.fileName));
}

const channelBufferingAtom = atom((get): Buffering | undefined => {
  const assetId = get(shownSourceAtom)?.damFile?.assetId;
  const { status, progress } =
    get(mediaPackageQueueAtom).find(({ channelId }) => channelId === assetId) ?? {};
  if (!status || status === "ready") return undefined;
  if (status === "error") return { phase: "failed" };
  return {
    phase: isPlayableWhileIngesting(progress) ? "processing" : "uploading",
    percent: ingestProgressPercent(progress),
  };
});

function bufferingOfUpload({ status, progress, uploadDeferred }: UploadQueueItem): Buffering | undefined {
  if (uploadDeferred || status === "completed") return undefined;
  if (status === "failed") return { phase: "failed" };
  return { phase: status === "processing" ? "processing" : "uploading", percent: progress };
}
