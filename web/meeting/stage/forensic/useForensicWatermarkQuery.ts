import { useQuery } from "@tanstack/react-query";
import { useEffect } from "react";
import type { ForensicWatermark } from "../../../api/meetingApi";
import { meetingApi } from "../../../api/meetingApi";
import { mayPass } from "../../../lib/retry";
import { useAtomValue } from "../../../stores/sharedStore";
import {
  type DecodedWatermark,
  LONGEST_WAIT_MS,
  NO_FORENSIC_WATERMARK,
  RETRY_MS,
  shouldGetWatermarkAtom,
  shouldRefetchWatermarkAtom,
  useForensicWatermarkState,
} from "./forensicWatermarkState";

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

/** Fetches this viewer's image whenever `forensicWatermarkStateAtom` says so, and writes it there. */
export function useForensicWatermarkQuery(meetingId: string, isWanted: boolean): void {
  const { setForensicWatermark, updateOnStartFetching, scheduleRefetch, resetForensicWatermark } =
    useForensicWatermarkState();
  const shouldGetWatermark = useAtomValue(shouldGetWatermarkAtom);
  const shouldRefetch = useAtomValue(shouldRefetchWatermarkAtom);
  const { data, dataUpdatedAt, error, errorUpdateCount, isFetching } = useQuery({
    queryKey: ["forensicWatermark", meetingId],
    queryFn: () => fetchForensicWatermark(meetingId),
    enabled: isWanted && meetingId !== "" && (shouldGetWatermark || shouldRefetch),
    // Also after a refusal: the service may still be making the image.
    retry: 3,
    // Kept for the next presentation of this meeting.
    gcTime: LONGEST_WAIT_MS,
    refetchOnMount: true,
    refetchInterval: ({ state }) => state.status === "error" && RETRY_MS,
    // The video can be watched in picture-in-picture while the page is hidden.
    refetchIntervalInBackground: true,
  });
  // Whoever watches goes on with the former image while the service is away or being renewed: it still names them.
  const isLost = error !== null && !(data && mayPass(error));
  const hasFailed = isLost || (data === undefined && errorUpdateCount > 0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: an image that comes again has a new time
  useEffect(() => {
    setForensicWatermark({
      ...NO_FORENSIC_WATERMARK,
      streamWatermark: hasFailed ? null : (data ?? null),
      isError: hasFailed,
      shouldGetWatermark: hasFailed,
    });
    return scheduleRefetch();
  }, [data, dataUpdatedAt, hasFailed, setForensicWatermark, scheduleRefetch]);
  useEffect(() => updateOnStartFetching(isFetching), [isFetching, updateOnStartFetching]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each meeting has its own image
  useEffect(() => resetForensicWatermark, [meetingId, resetForensicWatermark]);
}
