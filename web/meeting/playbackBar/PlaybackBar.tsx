import { Pause, Play, Repeat, StepBack, StepForward } from "lucide-react";
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { heldPressStamp, PLAYBACK_PRESS_ATTRIBUTES } from "../../playback/sync/playbackPress";
import { stageStateAtom } from "../../stores/meetingRoomState";
import { atom, useAtomValue } from "../../stores/sharedStore";
import { releaseFocusInClient } from "../../ui/heldSpace";
import { IconButton } from "../../ui/IconButton";
import { mergeClassNames } from "../../ui/mergeClassNames";
import { StatusDot } from "../../ui/StatusDot";
import { useTapHandlers } from "../../ui/useTapHandlers";
import { lacksPlaybackControlAtom } from "../controlRequests/playbackRights";
import { useMeetingIdentity } from "../session/useMeetingIdentity";
import type { MainVideoHandle } from "../stage/Stage";
import type { RoomClient } from "../stage/stageSource";
import { createFrameStepper, type StepDirection } from "./frameStepper";
import { createPressGuard, type PressGuard } from "./pressGuard";
import { useOvertakenPress } from "./useOvertakenPress";
import { type Transport, useTransport } from "./useTransport";

const PLAY_TURNS = { on: ["play"], off: ["pause", "forward", "backward"] } as const;
const LOOP_TURNS = { on: ["loop"], off: ["loop"] } as const;
const ICON = { size: 20, strokeWidth: 1.75 };

const isStreamLoadingAtom = atom((get) => get(stageStateAtom)?.state === "loading");

export interface PlaybackBarProps {
  activeClient: RoomClient | null;
  videoPlayerRef: RefObject<MainVideoHandle | null>;
}

/** The buttons and the time of a synchronised file. A guest sees only the time. */
export function PlaybackBar({ activeClient, videoPlayerRef }: PlaybackBarProps) {
  const transport = useTransport(activeClient, videoPlayerRef);
  const { isGuest } = useMeetingIdentity();
  if (!transport) return null;
  return (
    <div
      data-keeps-panel
      className={mergeClassNames(
        "press-toolbar mr-auto flex h-10 items-center whitespace-nowrap rounded-lg bg-neutral-1 px-3.5 text-body-sm",
        // For a guest, while there is no time to show.
        "empty:invisible",
        // A phone has no room for it beside the other buttons: there it stands over the seek bar and its marks.
        "max-sm:absolute max-sm:bottom-full max-sm:left-0 max-sm:mb-12",
      )}
    >
      {!isGuest && <TransportButtons transport={transport} />}
      {transport.time}
      {transport.isStalled && (
        <p role="status" title="Presenter not responding" className="ml-3 flex items-center gap-2">
          <StatusDot tone="warning" />
          <span className="max-[760px]:sr-only">Presenter not responding</span>
        </p>
      )}
    </div>
  );
}

function TransportButtons({ transport }: { transport: Transport }) {
  const isReadOnlyPlayback = useAtomValue(lacksPlaybackControlAtom);
  const { isPlaying, isLooping } = transport;
  const action = isPlaying ? "pause" : "play";
  const isBusy = useAtomValue(isStreamLoadingAtom) || transport.isBusy === true;
  const isWaiting = isBusy || transport.isIngesting === true;
  const [stepper] = useState(createFrameStepper);
  const guard = useRef<PressGuard>(undefined);
  const isToggleOvertaken = useOvertakenPress(isPlaying, PLAY_TURNS);
  const isLoopOvertaken = useOvertakenPress(isLooping, LOOP_TURNS);
  /** What the button offered when it was pressed; null if the press came too late to mean that. */
  const pressedAction = useRef<typeof action | null>(undefined);
  const offeredAction = () => (isToggleOvertaken() ? null : action);
  const playWhenReady = useWhenReady(transport.fileKey, isPlaying, isWaiting, () => transport.play());
  const loopWhenReady = useWhenReady(transport.fileKey, isLooping, isBusy, () => transport.loop(!isLooping));
  useEffect(
    () => () => {
      stepper.dispose();
      guard.current?.dispose();
    },
    [stepper],
  );

  // The picture stops under the press, not at the click that follows it.
  function press(kind: "pointer" | "key") {
    pressedAction.current = offeredAction();
    if (isReadOnlyPlayback || isWaiting || !pressedAction.current) return;
    const release = isPlaying ? transport.hold() : undefined;
    // If an earlier press still holds the picture, only that one's guard can release it.
    if (!release) return;
    guard.current?.dispose();
    guard.current = createPressGuard(kind, window, release);
  }

  function toggle() {
    // Another participant's command may have turned the button since: two who pause together must not play.
    const pressed = heldPressStamp() === null ? undefined : pressedAction.current;
    const wanted = pressed === undefined ? offeredAction() : pressed;
    pressedAction.current = undefined;
    if (isWaiting) playWhenReady(wanted === "play");
    if (isWaiting || !wanted) return;
    guard.current?.commit();
    transport[wanted]();
  }

  const step = (direction: StepDirection) => (pressedAtMs: number) => {
    if (isWaiting) playWhenReady(false);
    else stepper.step(direction, transport.beginStep(direction), pressedAtMs);
  };
  const stepBack = useTapHandlers(step("backward"));
  const stepForward = useTapHandlers(step("forward"));
  const toggleLoop = useTapHandlers(() => {
    if (isLoopOvertaken()) return;
    if (isBusy) loopWhenReady(true);
    else transport.loop(!isLooping);
  });

  // A wait only marks the buttons as disabled: `disabled` would take the keyboard's focus away.
  const look = { size: "lg", disabled: isReadOnlyPlayback } as const;
  const button = { ...look, "aria-disabled": isWaiting || undefined, className: "rounded-lg text-ink" };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only lets go of the focus
    // biome-ignore lint/a11y/useKeyWithClickEvents: the keyboard keeps it
    <div className="mr-1.5 -ml-3.5 flex" onClick={releaseFocusInClient}>
      <div className="flex" {...PLAYBACK_PRESS_ATTRIBUTES}>
        <IconButton label="Step back one frame" {...button} {...stepBack}>
          <StepBack {...ICON} />
        </IconButton>
        <IconButton
          label={isPlaying ? "Pause" : "Play"}
          {...button}
          onPointerDown={(event) => event.isPrimary && event.button === 0 && press("pointer")}
          onKeyDown={(event) => {
            if (event.key !== " " && event.key !== "Enter") return;
            // A held Enter key would click again and again.
            if (event.repeat) event.preventDefault();
            else press("key");
          }}
          onClick={toggle}
        >
          {isPlaying ? <Pause {...ICON} fill="currentColor" /> : <Play {...ICON} fill="currentColor" />}
        </IconButton>
        <IconButton label="Step forward one frame" {...button} {...stepForward}>
          <StepForward {...ICON} />
        </IconButton>
      </div>
      <IconButton
        label={isLooping ? "Disable loop" : "Enable loop"}
        pressed={isLooping}
        {...look}
        aria-disabled={isBusy || undefined}
        className="rounded-lg"
        {...toggleLoop}
      >
        <Repeat {...ICON} />
      </IconButton>
    </div>
  );
}

/**
 * For a button that shows `isOn` and is pressed while the film can't take that yet. Returns the function that notes whether
 * to `turn` it as soon as it can. Another film forgets it.
 */
function useWhenReady(fileKey: string, isOn: boolean, isWaiting: boolean, turn: () => void) {
  const [wanted, setWanted] = useState<{ fileKey: string; isOn: boolean }>();
  // For others it has turned: whoever turns it back before the film is ready here must not see it undone.
  if (wanted && wanted.isOn !== isOn) setWanted(undefined);
  const act = useEffectEvent(() => {
    if (wanted?.fileKey === fileKey) turn();
    setWanted(undefined);
  });
  useEffect(() => {
    if (wanted && !isWaiting) act();
  }, [wanted, isWaiting]);
  return (isWanted: boolean) => setWanted(isWanted ? { fileKey, isOn } : undefined);
}
