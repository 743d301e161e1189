import { Toolbar } from "radix-ui";
import { type SyntheticEvent, useEffect, useMemo, useRef, useState } from "react";
import { formatMediaTimecode } from "../../../lib/formatters";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../../stores/vocabulary";
import { Dialog, DialogContent, DialogTitle } from "../../../ui/Dialog";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { type Comment, groupAnnotationMarkers, type SourceAnnotationGroup } from "./commentMarkers";
import { SourceAnnotationCard } from "./SourceAnnotationCard";

/** Time to move the pointer from the marker to its tooltip. */
const HIDE_DELAY_MS = 200;
const WINDOW_MARGIN_PX = 8;

const timeOf = ({ annotations }: SourceAnnotationGroup) =>
  formatMediaTimecode(annotations[0]?.mediaTimeSec ?? 0);

const titleOf = (label: string, group: SourceAnnotationGroup) =>
  `${label} ${group.annotations.length > 1 ? "comments" : "comment"} at ${timeOf(group)}`;

const stopPropagation = (event: SyntheticEvent) => event.stopPropagation();

/** Centred over its marker, beside it near the bar's ends, and always inside the window. */
function placeTooltip(tooltip: HTMLElement | null, percent: number): void {
  const marker = tooltip?.parentElement?.getBoundingClientRect();
  if (!tooltip || !marker) return;
  const shareOnTheLeft = percent < 15 ? 0 : percent > 85 ? 1 : 0.5;
  const wanted = marker.left + marker.width / 2 - tooltip.offsetWidth * shareOnTheLeft;
  const rightmost = window.innerWidth - tooltip.offsetWidth - WINDOW_MARGIN_PX;
  const left = Math.max(WINDOW_MARGIN_PX, Math.min(wanted, rightmost));
  tooltip.style.left = `${left - marker.left}px`;
}

interface SourceAnnotationTooltipProps {
  group: SourceAnnotationGroup;
  streamId: string;
  label: string;
  onOpen(): void;
}

function SourceAnnotationTooltip({ group, streamId, label, onOpen }: SourceAnnotationTooltipProps) {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard opens the dialog with the marker
    <div
      role="tooltip"
      ref={(tooltip) => placeTooltip(tooltip, group.percent)}
      className="absolute bottom-full mb-2 w-72 cursor-pointer rounded-md bg-popover p-3 text-ink shadow-popover"
      onClick={onOpen}
      // The markers' toolbar would take the focus, and show its first comment after the dialog.
      onMouseDown={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <p className="mb-2 text-[11px] text-ink-muted uppercase tabular-nums">
        {label} · {timeOf(group)}
      </p>
      <div className="flex max-h-72 flex-col gap-3 overflow-y-auto">
        {group.annotations.map((annotation) => (
          <SourceAnnotationCard key={annotation.id} annotation={annotation} streamId={streamId} />
        ))}
      </div>
      <p className="mt-2 text-body-xs text-ink-muted">Click to open</p>
    </div>
  );
}

interface SourceAnnotationMarkersProps {
  streamId: string;
  /** The review tool. */
  provider: AnnotationProvider;
  annotations: readonly Comment[];
  /** Seconds. */
  duration: number;
  /** A marker's tooltip opens. */
  onHover(): void;
}

/** A diamond over the seek bar for each moment that has comments in the review tool. */
export function SourceAnnotationMarkers({
  streamId,
  provider,
  annotations,
  duration,
  onHover,
}: SourceAnnotationMarkersProps) {
  const groups = useMemo(() => groupAnnotationMarkers(annotations, duration), [annotations, duration]);
  const [shownKey, setShownKey] = useState<number | null>(null);
  const [opened, setOpened] = useState<SourceAnnotationGroup | null>(null);
  const hiding = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(hiding.current), []);
  if (groups.length === 0) return null;
  const label = ANNOTATION_PROVIDER_NAMES[provider];

  const show = (group: SourceAnnotationGroup) => {
    clearTimeout(hiding.current);
    setShownKey(group.key);
    onHover();
  };
  const hideSoon = () => {
    clearTimeout(hiding.current);
    hiding.current = setTimeout(() => setShownKey(null), HIDE_DELAY_MS);
  };
  const open = (group: SourceAnnotationGroup) => {
    clearTimeout(hiding.current);
    setShownKey(null);
    setOpened(group);
  };

  return (
    <>
      {/* One stop for Tab: a film can have hundreds of comments, and "Play" comes after them. */}
      <Toolbar.Root
        aria-label={`${label} comments`}
        className="pointer-events-none absolute inset-x-0 bottom-full mb-1 h-3"
      >
        {groups.map((group) => (
          <div
            key={group.key}
            className="press-track absolute top-0 z-controls -translate-x-1/2 has-[[role=tooltip]]:z-raised"
            style={{ left: `${group.percent}%` }}
            onPointerEnter={() => show(group)}
            onPointerLeave={hideSoon}
            onPointerMove={stopPropagation}
            onPointerDown={stopPropagation}
            onPointerUp={stopPropagation}
          >
            <Toolbar.Button
              aria-label={titleOf(label, group)}
              className="grid size-3 place-items-center before:absolute before:-inset-1"
              // A dialog closed by mouse gives the focus back while the pointer is elsewhere.
              onFocus={({ currentTarget }) => currentTarget.matches(":focus-visible") && show(group)}
              onBlur={hideSoon}
              onClick={() => open(group)}
            >
              <span
                className={mergeClassNames(
                  "size-2.5 rotate-45 border border-black/60 bg-[#FFCC00] shadow-popover transition-transform duration-fast",
                  group.key === shownKey && "scale-125",
                )}
              />
            </Toolbar.Button>
            {group.key === shownKey && (
              <SourceAnnotationTooltip
                group={group}
                streamId={streamId}
                label={label}
                onOpen={() => open(group)}
              />
            )}
          </div>
        ))}
      </Toolbar.Root>
      <Dialog open={opened !== null} onOpenChange={() => setOpened(null)}>
        {opened && (
          <DialogContent
            aria-describedby={undefined}
            className="max-h-[90vh] w-[92vw] max-w-[1100px]"
            onPointerDown={stopPropagation}
            onPointerMove={stopPropagation}
            onPointerUp={stopPropagation}
          >
            <DialogTitle>{titleOf(label, opened)}</DialogTitle>
            {opened.annotations.map((annotation) => (
              <SourceAnnotationCard key={annotation.id} annotation={annotation} streamId={streamId} large />
            ))}
          </DialogContent>
        )}
      </Dialog>
    </>
  );
}
