import { useMemo } from "react";
import type { WatermarkMarks } from "../../../overlays/watermark/paintWatermark";
import { currentIdentityAtom } from "../../../stores/identityState";
import { useAtomValue } from "../../../stores/sharedStore";

/** This viewer's name and address with their forensic bitmap; null until that is there. */
export function useViewerMarks(bitmap: ImageBitmap | undefined): WatermarkMarks | null {
  const identity = useAtomValue(currentIdentityAtom);
  const name = identity?.name === identity?.email ? undefined : identity?.name;
  const email = identity?.email;
  return useMemo(
    () =>
      bitmap ? { textLines: [name, email].filter((line): line is string => Boolean(line)), bitmap } : null,
    [name, email, bitmap],
  );
}
