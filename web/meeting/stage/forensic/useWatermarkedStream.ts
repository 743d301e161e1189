import { useEffect, useState } from "react";
import type { HdrSource } from "../hdr/toneMapShader";
import type { WatermarkErrorType } from "../WatermarkErrorOverlay";
import { browserTypeOf, isWatermarkBrowserSupported } from "./browserType";
import { createWatermarkedStream } from "./createWatermarkedStream";
import { NO_MARKED_PICTURE, StreamMarker } from "./streamMarker";
import { useForensicWatermarkQuery } from "./useForensicWatermarkQuery";
import { useViewerMarks } from "./useViewerMarks";

/** What may be shown of a live stream that its presenter protects with marks, or why nothing may. */
export function useWatermarkedStream(source: MediaStream | null, meetingId: string, hdr?: HdrSource) {
  const [browserType] = useState(() => browserTypeOf(navigator.userAgent));
  const isSupported = isWatermarkBrowserSupported(browserType);
  const { watermark, hasFailed } = useForensicWatermarkQuery(meetingId, isSupported);
  const marks = useViewerMarks(watermark?.bitmapContent);

  const [picture, setPicture] = useState(NO_MARKED_PICTURE);
  const [marker] = useState(
    () =>
      new StreamMarker({
        create: (track, first, toConvert) => createWatermarkedStream(track, first, browserType, toConvert),
        onChange: setPicture,
      }),
  );
  useEffect(() => marker.show(source, marks, hdr), [marker, source, marks, hdr]);
  useEffect(() => () => marker.stop(), [marker]);

  let errorType: WatermarkErrorType | null = null;
  if (!isSupported) errorType = "not-supported";
  else errorType = hasFailed ? "error" : picture.failure;
  return {
    effectiveStream: errorType ? null : picture.stream,
    errorType,
    watermark,
    marks,
    isToneMapped: picture.isToneMapped === true,
  };
}
