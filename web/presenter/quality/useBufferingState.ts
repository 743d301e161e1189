import { useAtomValue } from "../../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../../stores/uploadQueueState";
import { StreamMode } from "../../stores/vocabulary";
import { fileNameOf, selectedSourceAtom } from "../../streaming/store/selectedSource";
import { perFileStreamModesAtom, streamModeAtomRead } from "../../streaming/store/streamingState";

export interface Buffering {
  /** "processing" is playable already. */
  phase: "uploading" | "processing" | "failed";
  percent?: number;
}

/** How the selected source is delivered, and how far its buffering has come; no `buffering` when there is none. */
export function useBufferingState(): { activeFileMode: StreamMode; buffering?: Buffering } {
  const source = useAtomValue(selectedSourceAtom);
  const streamMode = useAtomValue(streamModeAtomRead);
  const name = fileNameOf(source);
  const isBuffered =
    useAtomValue(perFileStreamModesAtom).get(name ?? "") === StreamMode.DAM || source?.type === "dam";
  const upload = useAtomValue(uploadQueueAtom).find(
    ({ fileName }) => fileName.toLowerCase() === name?.toLowerCase(),
  );
  const sourceMode = isBuffered ? StreamMode.DAM : StreamMode.WebRTC;
  return { activeFileMode: source ? sourceMode : streamMode, buffering: upload && bufferingOfUpload(upload) };
}

function bufferingOfUpload({ status, progress, uploadDeferred }: UploadQueueItem): Buffering | undefined {
  if (uploadDeferred || status === "completed") return undefined;
  if (status === "failed") return { phase: "failed" };
  return { phase: status === "processing" ? "processing" : "uploading", percent: progress };
}
