import { findUploadOf } from "../../ingest/upload/queue/uploadQueue";
import { cloudProviderOf } from "../../stores/cloudProviders";
import { ingestProgressPercent, isPlayableWhileIngesting } from "../../stores/mediaPackageProgress";
import { shownSourceAtom } from "../../stores/presentation";
import { isRealTimeFile, type SelectedSource } from "../../stores/selectedSource";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { mediaPackageQueueAtom, type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { DamType } from "../../stores/vocabulary";

export interface Buffering {
  /** "processing" is playable already. */
  phase: "uploading" | "processing" | "failed";
  percent?: number;
}

/** How far the buffering of the shown source has come, if it is being buffered. */
export function useBufferingState(): { buffering?: Buffering } {
  const source = useAtomValue(shownSourceAtom);
  const upload = useUploadOf(source);
  const channel = useAtomValue(channelBufferingAtom);
  const isChannel = source?.damFile?.damType === DamType.MEDIAPACKAGE;
  return { buffering: isChannel ? channel : upload && bufferingOfUpload(upload) };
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
