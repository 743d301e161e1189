import { useEffect } from "react";
import { browserStorage } from "../../../platform/browserStorage";
import { useAnnotationWritebackAvailable } from "../../../sources/notes/annotationTarget";
import {
  ANNOTATION_PROVIDER_NAMES,
  type AnnotationProvider,
  isAnnotationProvider,
  NOTES_SAVED_KEY,
} from "../../../stores/vocabulary";
import { toast } from "../../../ui/toast";
import type { StrokeManager } from "../strokeManager";

interface UnsavedMarksNoticeProps {
  strokes: StrokeManager;
  /** Undefined until it is known. */
  savedTo: AnnotationProvider | null | undefined;
  damType: string | undefined;
}

/**
 * Marks that aren't saved look like those that are. Tells who presents, wherever from, with the first mark on a film of a
 * review tool, and on any other one if their marks have been saved before.
 */
export default function UnsavedMarksNotice({ strokes, savedTo, damType }: UnsavedMarksNoticeProps) {
  const isAvailable = useAnnotationWritebackAvailable();
  const tool = isAnnotationProvider(damType) ? ANNOTATION_PROVIDER_NAMES[damType] : null;
  useEffect(() => {
    if (savedTo) browserStorage.write(NOTES_SAVED_KEY, "true");
    const isExpected = tool !== null || browserStorage.read(NOTES_SAVED_KEY) !== null;
    if (!isAvailable || savedTo !== null || !isExpected) return;
    const stop = strokes.onStrokesChanged(() => {
      if (strokes.size === 0) return;
      stop();
      const reason = tool
        ? `“Save live annotations to ${tool}” is off.`
        : "Only those on films from a review tool are, while that is switched on.";
      toast.warning("Annotations on this film aren't saved.", reason);
    });
    return stop;
  }, [strokes, savedTo, tool, isAvailable]);
  return null;
}
