import { AnnotationWritebackEvent } from "../../../realtime/events/annotations";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../../stores/vocabulary";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { ProviderIcon } from "../../../ui/ProviderIcon";
import { useRoomNotes } from "../useRoomNotes";

const WRITEBACK = { query: AnnotationWritebackEvent.QUERY, state: AnnotationWritebackEvent.STATE } as const;

/** Where drawings on a room's file are saved; null unless the presenter has that switched on, undefined until it is known. */
export function useWritebackProvider(
  streamId: string,
  /** Only a buffered file's are saved. */
  isDAM: boolean,
): AnnotationProvider | null | undefined {
  const state = useRoomNotes(isDAM ? streamId : null, WRITEBACK);
  if (isDAM && !state) return undefined;
  return (state?.enabled && state.provider) || null;
}

interface WritebackBannerProps {
  provider: AnnotationProvider | null | undefined;
  /** The strip of presentations covers the top of the stage. */
  isUnderStrip: boolean;
}

export function WritebackBanner({ provider, isUnderStrip }: WritebackBannerProps) {
  if (!provider) return null;
  return (
    <div
      role="status"
      data-theme="dark"
      className={mergeClassNames(
        "pointer-events-none absolute top-3 left-1/2 z-cover flex -translate-x-1/2 items-center gap-2 rounded-full",
        "bg-glass px-3 py-1 text-body-sm whitespace-nowrap text-ink transition-[top] duration-300",
        isUnderStrip && "top-37",
      )}
    >
      <ProviderIcon provider={provider} size={14} />
      Annotations are saved to {ANNOTATION_PROVIDER_NAMES[provider]}
    </div>
  );
}
