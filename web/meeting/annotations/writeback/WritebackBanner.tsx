import { AnnotationWritebackEvent } from "../../../realtime/events/annotations";
import { ANNOTATION_PROVIDER_NAMES } from "../../../stores/vocabulary";
import { ProviderIcon } from "../../../ui/ProviderIcon";
import { useRoomNotes } from "../useRoomNotes";

const WRITEBACK = { query: AnnotationWritebackEvent.QUERY, state: AnnotationWritebackEvent.STATE } as const;

/** Says where drawings on this file are saved, while the presenter has that switched on. */
export function WritebackBanner({ streamId }: { streamId: string | null }) {
  const state = useRoomNotes(streamId, WRITEBACK);
  const provider = state?.enabled ? state.provider : null;
  if (!provider) return null;
  return (
    <div
      role="status"
      data-theme="dark"
      className="pointer-events-none absolute top-3 left-1/2 z-20 flex -translate-x-1/2 items-center gap-2 rounded-full bg-glass px-3 py-1 text-body-sm whitespace-nowrap text-ink"
    >
      <ProviderIcon provider={provider} size={14} />
      Annotations are saved to {ANNOTATION_PROVIDER_NAMES[provider]}
    </div>
  );
}
