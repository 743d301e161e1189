import { nativeStreamAnalyticsProps, readSettledStatus } from "../../analytics/nativePublishProps";
import { getDesktopBridge } from "../../platform/getDesktopBridge";
import type { EventSender } from "../../realtime/serviceSocket";
import { getSocket } from "../../realtime/socket";
import { hasMediaInfo, mediaInfoFromNativeStatus, type PublisherMediaInfo } from "./publisherMediaInfo";
import { type HdrTransfer, transferClass } from "./transferClass";

let lastPayload: string | undefined;

export function resetPublisherSourceUpdate(): void {
  lastPayload = undefined;
}

/** Announces the presented source to viewers, once per change. Returns whether it was sent. */
export function sendPublisherSourceUpdate(
  socket: Pick<EventSender, "emit"> | null,
  mediaInfo: PublisherMediaInfo | undefined,
  { colorTransfer, hdrPeakNits }: { colorTransfer?: HdrTransfer; hdrPeakNits?: number } = {},
): boolean {
  if (!socket || (!hasMediaInfo(mediaInfo?.source) && !hasMediaInfo(mediaInfo?.sending))) return false;
  const payload = {
    ...(colorTransfer && { colorTransfer }),
    ...(colorTransfer === "pq" && hdrPeakNits && { hdrPeakNits }),
    mediaInfo,
  };
  const text = JSON.stringify(payload);
  if (text === lastPayload) return false;
  lastPayload = text;
  socket.emit("publisher-source-update", payload);
  return true;
}

async function sendEngineSource(): Promise<void> {
  const streaming = getDesktopBridge()?.streaming;
  if (!streaming?.getStatus) return;
  const status = await readSettledStatus(streaming);
  const video = status?.source?.video;
  sendPublisherSourceUpdate(getSocket(), mediaInfoFromNativeStatus(status, nativeStreamAnalyticsProps), {
    colorTransfer: transferClass(video?.colorTransfer),
    hdrPeakNits: video?.hdrPeakNits,
  });
}

/** After a start and after each change of the engine's source. Doesn't wait, and never fails. */
export function sendDesktopPublisherSourceUpdate(): void {
  resetPublisherSourceUpdate();
  sendEngineSource().catch(() => {});
}
