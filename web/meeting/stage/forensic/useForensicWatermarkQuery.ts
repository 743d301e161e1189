import { useQuery } from "@tanstack/react-query";
import type { ForensicWatermark } from "../../../api/meetingApi";
import { meetingApi } from "../../../api/meetingApi";
import { mayPass } from "../../../lib/retry";

export interface DecodedWatermark extends ForensicWatermark {
  bitmapContent: ImageBitmap;
}

export const RETRY_MS = 30_000;
/** Timers forget times above 24 days. */
export const LONGEST_WAIT_MS = 24 * 60 * 60 * 1000;

/** A time that is over already, as on a computer whose clock is ahead, must not have the page ask all the time. */
export function msUntilRefetch(expiresAt: ForensicWatermark["expiresAt"], now: number): number {
  const leftMs = new Date(expiresAt ?? Number.NaN).getTime() - now;
  if (Number.isNaN(leftMs)) return LONGEST_WAIT_MS;
  return leftMs > 0 ? Math.min(leftMs, LONGEST_WAIT_MS) : RETRY_MS;
}

async function decodeForensicWatermark(watermark: ForensicWatermark): Promise<DecodedWatermark> {
  const { content, contentType = "image/png" } = watermark;
  const bytes = Uint8Array.from(atob(content.slice(content.indexOf(",") + 1)), (char) => char.charCodeAt(0));
  const bitmapContent = await createImageBitmap(new Blob([bytes], { type: contentType }));
  return { ...watermark, bitmapContent };
}

async function fetchForensicWatermark(meetingId: string): Promise<DecodedWatermark | null> {
  const [watermark] = (await meetingApi.getForensicWatermarks(meetingId)).watermarks ?? [];
  return watermark ? decodeForensicWatermark(watermark) : null;
}

/** The image that the service has for this viewer; another one when its time is over. */
export function useForensicWatermarkQuery(meetingId: string, isWanted: boolean) {
  const { data, error, errorUpdateCount } = useQuery({
    queryKey: ["forensicWatermark", meetingId],
    queryFn: () => fetchForensicWatermark(meetingId),
    enabled: isWanted && meetingId !== "",
    // Also after a refusal: the service may still be making the image.
    retry: 3,
    // Kept for the next presentation of this meeting.
    gcTime: LONGEST_WAIT_MS,
    staleTime: ({ state }) => (state.data ? msUntilRefetch(state.data.expiresAt, state.dataUpdatedAt) : 0),
    refetchOnMount: true,
    refetchInterval: ({ state }) => {
      if (state.status === "error") return RETRY_MS;
      return state.data ? msUntilRefetch(state.data.expiresAt, Date.now()) : false;
    },
    // The video can be watched in picture-in-picture while the page is hidden.
    refetchIntervalInBackground: true,
  });
  // Whoever watches goes on with the former image while the service is away or being renewed: it still names them.
  const isLost = error !== null && !(data && mayPass(error));
  const hasFailed = isLost || (data === undefined && errorUpdateCount > 0);
  return { watermark: hasFailed ? null : (data ?? null), hasFailed };
}
