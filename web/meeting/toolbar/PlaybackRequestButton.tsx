import { Hand } from "lucide-react";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { StatusDot } from "../../ui/StatusDot";
import { CONTROL_UNAVAILABLE_TEXT } from "../controlRequests/playbackControlRequests";
import type { PlaybackRequestState } from "../controlRequests/usePlaybackControlRequests";
import { ToolbarButton } from "./ToolbarButton";

const LOOKS: Record<PlaybackRequestState, { text: string; dot?: "warning" | "success"; isDisabled?: true }> =
  {
    idle: { text: "Ask for playback control" },
    pending: { text: "Waiting for an admin to answer", dot: "warning", isDisabled: true },
    granted: { text: "You can use playback", dot: "success" },
    unavailable: { text: CONTROL_UNAVAILABLE_TEXT, isDisabled: true },
  };

export function PlaybackRequestButton({
  state,
  onClick,
}: {
  state: PlaybackRequestState;
  onClick: () => void;
}) {
  const { text, dot, isDisabled } = LOOKS[state];
  return (
    <ToolbarButton
      title={text}
      aria-label={text}
      // `disabled` would take the keyboard's focus away at the click.
      aria-disabled={isDisabled}
      onClick={isDisabled ? undefined : onClick}
      className={mergeClassNames(
        "relative aria-disabled:cursor-default aria-disabled:hover:bg-transparent",
        state === "unavailable" && "opacity-40",
      )}
    >
      <Hand size={20} strokeWidth={1.75} />
      {dot && <StatusDot tone={dot} className="absolute top-1.5 right-3" />}
    </ToolbarButton>
  );
}
