import { useLayoutEffect, useRef } from "react";
import { ConnectionStatus } from "../stores/vocabulary";
import { Button, type ButtonProps } from "./Button";
import { mergeClassNames } from "./mergeClassNames";
import { type LoadingDirection, presentButtonLabel, presentButtonPhase } from "./presentButtonState";
import { exceptSecondClick, onFirstClick } from "./repeatedClicks";
import { Spinner } from "./Spinner";
import { useMinimumVisible } from "./useMinimumVisible";

interface PresentButtonProps extends Omit<ButtonProps, "size" | "variant" | "loading" | "children"> {
  janusState: ConnectionStatus;
  isStreaming: boolean;
  isLoading?: boolean;
  loadingDirection?: LoadingDirection | null;
  /** The next source is on its way. If the wrong one is on air, nobody must wait for that to stop it. */
  isSwitching?: boolean;
  hasSource?: boolean;
  fullWidth?: boolean;
  size?: "default" | "small";
  isOffline?: boolean;
}

/**
 * Browsers blur a disabled button; a keyboard user who started must still have the focus on Stop. After a click it
 * would be a trap: the Space that is meant to play the film would end the presentation.
 */
function useFocusAcross(isWaiting: boolean) {
  const button = useRef<HTMLButtonElement>(null);
  const hadFocus = useRef(false);
  useLayoutEffect(() => {
    const element = button.current;
    const onFocus = () => {
      hadFocus.current = element?.matches(":focus-visible") ?? false;
    };
    // Some browser versions blur the button while React renders, before an effect could notice.
    const onBlur = () => {
      hadFocus.current &&= element?.disabled ?? false;
    };
    // A focus that the page has set shows only once a key is pressed.
    const onKeyDown = () => {
      hadFocus.current = true;
    };
    element?.addEventListener("keydown", onKeyDown);
    element?.addEventListener("focus", onFocus);
    element?.addEventListener("blur", onBlur);
    return () => {
      element?.removeEventListener("keydown", onKeyDown);
      element?.removeEventListener("focus", onFocus);
      element?.removeEventListener("blur", onBlur);
    };
  }, []);
  useLayoutEffect(() => {
    if (isWaiting) return;
    if (hadFocus.current && document.activeElement === document.body) button.current?.focus();
    hadFocus.current = button.current?.matches(":focus-visible") ?? false;
    // Some browsers leave the focus on a disabled button.
    if (!hadFocus.current) button.current?.blur();
  }, [isWaiting]);
  return button;
}

export function PresentButton({
  janusState = ConnectionStatus.Uninitialized,
  isStreaming,
  isLoading = false,
  loadingDirection,
  isSwitching = false,
  disabled = false,
  hasSource = true,
  fullWidth = true,
  size = "default",
  isOffline = false,
  className,
  onClick,
  ...rest
}: PresentButtonProps) {
  const isWaiting = isLoading && !isSwitching;
  const input = { janusState, isStreaming, isLoading: isWaiting, loadingDirection, isOffline };
  const { live, connecting, stopping, starting } = presentButtonPhase(input);
  const held = useMinimumVisible(stopping) && !starting;
  const busy = isWaiting || connecting || isOffline || held;
  const ending = held || (isWaiting && loadingDirection === "stopping");
  const button = useFocusAcross(busy || disabled);
  const idle = live ? "destructive" : hasSource ? "neutral" : "inactive";

  return (
    <Button
      variant={busy ? "inactive" : idle}
      size={size === "small" ? "sm" : "lg"}
      loading={busy}
      disabled={disabled || held}
      className={mergeClassNames(
        // The label changes at once: a fading fill would leave "Start presenting" in red for a moment.
        "transition-none",
        fullWidth && "w-full",
        ending &&
          "bg-live/80 text-on-live disabled:bg-live/80 disabled:text-on-live data-loading:text-on-live",
        className,
      )}
      {...rest}
      // The second click of a double-click on "Start" would stop the presentation. Whoever goes on clicking wants to stop
      // it, and must not start it again: browsers count the clicks on the disabled button, too.
      onClick={onClick && (live ? exceptSecondClick : onFirstClick)(onClick)}
      // Held down, it would click again and again.
      onKeyDown={(event) => event.repeat && event.key === "Enter" && event.preventDefault()}
      ref={button}
    >
      {isSwitching && !busy && <Spinner size={16} aria-hidden />}
      {presentButtonLabel(input, held)}
    </Button>
  );
}
