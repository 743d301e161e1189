import { AnnotationWritebackEvent, annotationEvents } from "../../../realtime/events/annotations";
import { hear } from "../../../realtime/hear";
import { ANNOTATION_PROVIDER_NAMES } from "../../../stores/vocabulary";
import { toast } from "../../../ui/toast";

/** The presenter's page gives up on a request after 30 s, and says so. */
const RESULT_LIMIT_MS = 40_000;
export const NO_REPLY_TEXT = "The server did not respond in time.";

// The service may deliver a result twice.
const SAVED = { group: "annotation-saved" };
const NOT_SAVED = { group: "annotation-not-saved" };

/** A result doesn't name its drawing. */
let awaited = 0;
let limit: ReturnType<typeof setTimeout> | undefined;

function setAwaited(count: number): void {
  awaited = Math.max(0, count);
  clearTimeout(limit);
  if (awaited === 0) return;
  limit = setTimeout(() => {
    awaited = 0;
    toast.warning("Annotation may not have been saved", NO_REPLY_TEXT, NOT_SAVED);
  }, RESULT_LIMIT_MS);
}

/**
 * For a drawing that the service has forwarded, maybe over a connection that is dead: warns when no result follows. By
 * then the presentation can have ended, so this belongs to the page rather than to the stage.
 */
export const awaitResult = (): void => setAwaited(awaited + 1);

hear(annotationEvents, {
  [AnnotationWritebackEvent.RESULT]: ({ provider, ok, error }) => {
    setAwaited(awaited - 1);
    const name = provider ? ANNOTATION_PROVIDER_NAMES[provider] : "the source";
    if (ok) toast.info(`Annotation saved to ${name}`, SAVED);
    else toast.error(`Annotation not saved to ${name}`, error ?? undefined, NOT_SAVED);
  },
});
