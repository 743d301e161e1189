import { mediaPackageApi } from "../../../web/api/mediaPackageApi";
import { processFile } from "../../../web/ingest/channel/pipeline/processFile";
import { ChannelSink } from "../../../web/ingest/channel/queue/ChannelSink";

export interface RouteOptions {
  isDrm?: boolean;
  sizeThreshold?: number;
}

/** Buffers the picked file into a new channel, as the queue's runner does, but with a choice of the threshold. */
async function bufferPickedFile({ isDrm = false, sizeThreshold }: RouteOptions) {
  const file = document.querySelector("input")?.files?.[0];
  if (!file) throw new Error("No file is picked");
  const { channelId, segmentDurationSeconds } = await mediaPackageApi.claimChannel({
    fileName: file.name,
    isDrm,
  });
  const degraded: string[] = [];
  const onDegraded = ({ reason }: { reason: string }) => void degraded.push(reason);
  const { signal } = new AbortController();
  const sink = new ChannelSink({ channelId, signal, onDegraded, updateItem() {}, onActivity() {} });
  const { mode, firstSegmentEpochMs } = await processFile(
    file,
    sink,
    { onDegraded },
    {
      thumbnailMode: "poster",
      sizeThreshold,
      originSegmentSeconds: segmentDurationSeconds,
      padTail: !isDrm,
      encryptedEgress: isDrm,
    },
  );
  await mediaPackageApi.markChannelReady(channelId, firstSegmentEpochMs);
  return { ...(await mediaPackageApi.getChannel(channelId)), mode, degraded };
}

declare global {
  interface Window {
    bufferPickedFile: typeof bufferPickedFile;
  }
}
window.bufferPickedFile = bufferPickedFile;
