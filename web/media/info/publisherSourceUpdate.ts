import { nativeStreamAnalyticsProps, outputMatchesSource } from "../../analytics/nativePublishProps";
import { delay } from "../../lib/delay";
import { desktopBridge } from "../../platform/desktopBridge";
import type { EventSender } from "../../realtime/serviceSocket";
import { getSocket } from "../../realtime/socket";
import { hasMediaInfo, mediaInfoFromNativeStatus, type PublisherMediaInfo } from "./publisherMediaInfo";
import { type HdrTransfer, transferClass } from "./transferClass";

const STATUS_TRIES = 6;
const STATUS_DELAY_MS = 250;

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
  const streaming = desktopBridge()?.streaming;
  if (!streaming?.getStatus) return;
  let status = await streaming.getStatus();
  for (let tries = 0; status && !outputMatchesSource(status) && tries < STATUS_TRIES; tries += 1) {
    await delay(STATUS_DELAY_MS);
    status = await streaming.getStatus();
  }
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
