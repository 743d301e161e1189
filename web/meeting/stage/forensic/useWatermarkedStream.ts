import { useEffect, useMemo, useState } from "react";
import { currentIdentityAtom } from "../../../stores/identityState";
import { useAtomValue } from "../../../stores/sharedStore";
import type { WatermarkErrorType } from "../WatermarkErrorOverlay";
import { browserTypeOf, isWatermarkBrowserSupported } from "./browserType";
import { createWatermarkedStream } from "./createWatermarkedStream";
import { NO_MARKED_PICTURE, StreamMarker } from "./streamMarker";
import { useForensicWatermarkQuery } from "./useForensicWatermarkQuery";

/** What may be shown of a live stream that its presenter protects with marks, or why nothing may. */
export function useWatermarkedStream(source: MediaStream | null, meetingId: string) {
  const [browserType] = useState(() => browserTypeOf(navigator.userAgent));
  const isSupported = isWatermarkBrowserSupported(browserType);
  const { watermark, hasFailed } = useForensicWatermarkQuery(meetingId, isSupported);

  const identity = useAtomValue(currentIdentityAtom);
  const name = identity?.name === identity?.email ? undefined : identity?.name;
  const email = identity?.email;
  const bitmap = watermark?.bitmapContent;
  const marks = useMemo(
    () =>
      bitmap ? { textLines: [name, email].filter((line): line is string => Boolean(line)), bitmap } : null,
    [name, email, bitmap],
  );

  const [picture, setPicture] = useState(NO_MARKED_PICTURE);
  const [marker] = useState(
    () =>
      new StreamMarker({
        create: (track, first) => createWatermarkedStream(track, first, browserType),
        onChange: setPicture,
      }),
  );
  useEffect(() => marker.show(source, marks), [marker, source, marks]);
  useEffect(() => () => marker.stop(), [marker]);

  let errorType: WatermarkErrorType | null = null;
  if (hasFailed) errorType = "error";
  else if (!isSupported || picture.hasFailed) errorType = "not-supported";
  return { effectiveStream: errorType ? null : picture.stream, errorType, watermark };
}
