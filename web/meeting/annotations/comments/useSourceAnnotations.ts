import { type SourceAnnotationState, SourceAnnotationsEvent } from "../../../realtime/events/annotations";
import { useRoomNotes } from "../useRoomNotes";

const COMMENTS = { query: SourceAnnotationsEvent.QUERY, state: SourceAnnotationsEvent.STATE } as const;

/** What the review tool says about the film in a room; null until it is known. */
export const useSourceAnnotations = (streamId: string | null): SourceAnnotationState | null =>
  useRoomNotes(streamId, COMMENTS);
