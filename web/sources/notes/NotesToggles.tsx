import type { SyntheticEvent } from "react";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../stores/vocabulary";
import { Checkbox } from "../../ui/Checkbox";
import { InfoTooltip } from "../../ui/InfoTooltip";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { ProviderIcon } from "../../ui/ProviderIcon";
import { Toggle } from "../../ui/Toggle";
import {
  annotationWritebackEnabledAtom,
  SEEN_BY_ALL_TEXT,
  shownAnnotationTargetAtom,
  sourceAnnotationsEnabledAtom,
  useAnnotationWritebackAvailable,
} from "./annotationTarget";

const PROVIDER_NOTE_PLACES: Record<AnnotationProvider, string> = {
  flowpt: "notes on the Version",
  iconik: "comments on the asset",
  frameio: "comments on the file",
};
const PROVIDER_COMMENT_WORDS: Record<AnnotationProvider, string> = {
  flowpt: "notes",
  iconik: "comments",
  frameio: "comments",
};

interface NotesToggleProps {
  provider: AnnotationProvider;
  className?: string;
}

/** The row around the switches selects its file when it is pressed. */
const keepFromRow = (event: SyntheticEvent) => event.stopPropagation();

export function SaveAnnotationsToggle({ provider, className }: NotesToggleProps) {
  const [isOn, setOn] = useAtom(annotationWritebackEnabledAtom);
  const name = ANNOTATION_PROVIDER_NAMES[provider];
  const label = `Save live annotations to ${name}`;
  if (!useAnnotationWritebackAvailable()) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps presses from the row
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      className={mergeClassNames("flex h-8 items-center gap-2 text-body-sm", className)}
      onClick={keepFromRow}
      onPointerDown={keepFromRow}
    >
      <ProviderIcon provider={provider} size={14} />
      <span className="min-w-0 truncate">{label}</span>
      <InfoTooltip
        title={`Save annotations to ${name}`}
        description={`Drawings made on this stream are added as ${PROVIDER_NOTE_PLACES[provider]}, with the frame, timecode and who drew them. Nothing is stored in Quorvane.`}
      />
      <Toggle className="ml-auto shrink-0" size="small" ariaLabel={label} checked={isOn} onChange={setOn} />
    </div>
  );
}

export function ShowProviderCommentsToggle({ provider, className }: NotesToggleProps) {
  const [isOn, setOn] = useAtom(sourceAnnotationsEnabledAtom);
  if (!useAnnotationWritebackAvailable()) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps presses from the row
    // biome-ignore lint/a11y/useKeyWithClickEvents: the same
    <div
      className={mergeClassNames("py-1.5 text-body-sm", className)}
      onClick={keepFromRow}
      onPointerDown={keepFromRow}
    >
      <Checkbox
        className="text-body-sm"
        checked={isOn}
        onChange={setOn}
        label={`Show ${ANNOTATION_PROVIDER_NAMES[provider]} ${PROVIDER_COMMENT_WORDS[provider]} on the timeline`}
      />
      <p className="pl-6 text-body-xs text-ink-muted">{SEEN_BY_ALL_TEXT}</p>
    </div>
  );
}

/** The switches for the file that is presented or selected, if it comes from a review tool. */
export function NotesToggles({ className }: { className?: string }) {
  const target = useAtomValue(shownAnnotationTargetAtom);
  if (!target) return null;
  return (
    <div className={className}>
      <SaveAnnotationsToggle provider={target.provider} />
      <ShowProviderCommentsToggle provider={target.provider} />
    </div>
  );
}
