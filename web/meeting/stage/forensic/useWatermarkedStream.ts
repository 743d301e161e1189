import { useEffect, useState } from "react";
import { useAtomValue } from "../../../stores/sharedStore";
import type { HdrSource } from "../hdr/toneMapShader";
import type { WatermarkErrorType } from "../WatermarkErrorOverlay";
import { browserTypeOf, isWatermarkBrowserSupported } from "./browserType";
import { createWatermarkedStream, sentMarks } from "./createWatermarkedStream";
import {
  forensicWatermarkErrorAtom,
  streamWatermarkAtom,
  useForensicWatermarkState,
} from "./forensicWatermarkState";
import { NO_MARKED_PICTURE, StreamMarker } from "./streamMarker";
import { useForensicWatermarkQuery } from "./useForensicWatermarkQuery";
import { useViewerMarks } from "./useViewerMarks";

/** What may be shown of a live stream that its presenter protects with marks, or why nothing may. */
export function useWatermarkedStream(source: MediaStream | null, meetingId: string, hdr?: HdrSource) {
  const [browserType] = useState(() => browserTypeOf(navigator.userAgent));
  const isSupported = isWatermarkBrowserSupported(browserType);
  useForensicWatermarkQuery(meetingId, isSupported);
  const { handleWatermarkOnStreamStart } = useForensicWatermarkState();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each stream and each meeting needs it
  useEffect(handleWatermarkOnStreamStart, [source, meetingId]);
  const hasFailed = useAtomValue(forensicWatermarkErrorAtom);
  const marks = useViewerMarks(useAtomValue(streamWatermarkAtom)?.bitmapContent);

  const [picture, setPicture] = useState(NO_MARKED_PICTURE);
  const [marker] = useState(
    () =>
      new StreamMarker({
        create: (track, first, toConvert) =>
          createWatermarkedStream({ track, ...sentMarks(first), hdr: toConvert, browserType }),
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
    marks,
    isToneMapped: picture.isToneMapped === true,
  };
}
