import { type LucideIcon, Pause, Play, Repeat, StepBack, StepForward } from "lucide-react";
import { Avatar } from "../../ui/Avatar";
import {
  type PlaybackActivityAction,
  type PlaybackActivityItem,
  usePlaybackActivityFeed,
} from "../playbackBar/activityFeed";
import { useViewerLine } from "./ViewerLine";

const PILL_STEP_PX = 50;
const MAX_OFFSET_PX = 150;

const PILLS: Record<PlaybackActivityAction, { text: string; Icon?: LucideIcon }> = {
  pause: { text: " paused", Icon: Pause },
  play: { text: " resumed", Icon: Play },
  forward: { text: " skipped forward", Icon: StepForward },
  backward: { text: " skipped backward", Icon: StepBack },
  loop: { text: " toggled loop", Icon: Repeat },
  seek: { text: " jumped to a new spot" },
  pin: { text: "'s presentation is now live" },
};

interface PlaybackActivityFeedProps {
  showOverlay: boolean;
  /** It stands at the toolbar's left end, under the pills. */
  showPlaybackBar: boolean;
  isAdmin: boolean;
}

/** Pills that float up from the toolbar and say who paused, resumed or jumped. */
export function PlaybackActivityFeed({ showOverlay, showPlaybackBar, isAdmin }: PlaybackActivityFeedProps) {
  const items = usePlaybackActivityFeed();
  const hasViewerLine = useViewerLine(isAdmin) !== null;

  const overToolbar = showPlaybackBar ? (hasViewerLine ? 184 : 136) : hasViewerLine ? 112 : 24;
  return (
    <div
      role="log"
      aria-label="Playback activity"
      data-theme="dark"
      // On a phone the viewer line stands over the playback buttons.
      className="pointer-events-none absolute left-6 z-cover transition-[bottom] duration-slow max-sm:mb-6"
      style={{ bottom: showOverlay ? overToolbar : 56 }}
    >
      {items.map((item, index) => (
        <Pill
          key={item.id}
          item={item}
          offset={Math.min(MAX_OFFSET_PX, PILL_STEP_PX * (items.length - 1 - index))}
        />
      ))}
    </div>
  );
}

function Pill({
  item: { action, actorId, actorName },
  offset,
}: {
  item: PlaybackActivityItem;
  offset: number;
}) {
  const { text, Icon } = PILLS[action];
  return (
    <p
      data-testid="reaction-pill"
      data-action={action}
      className="absolute bottom-0 flex h-8 w-max max-w-[calc(100vw-48px)] origin-left items-center gap-2 whitespace-nowrap rounded-full bg-glass pr-3 pl-1 text-body-sm transition-[translate] duration-400 motion-safe:animate-activity"
      style={{ translate: `0 -${offset}px` }}
    >
      <Avatar name={actorName} colorKey={actorId} size={24} />
      <span className="flex min-w-0">
        <span translate="no" className="truncate">
          {actorName}
        </span>
        <span className="whitespace-pre">{text}</span>
      </span>
      {Icon && (
        <Icon
          size={16}
          className="shrink-0"
          fill={action === "play" || action === "pause" ? "currentColor" : "none"}
          aria-hidden
        />
      )}
    </p>
  );
}
