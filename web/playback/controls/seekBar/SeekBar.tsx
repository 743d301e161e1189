import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { clamp } from "../../../lib/numbers";
import type { PlaybackRecord } from "../../../realtime/events/playback";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { Slider } from "../../../ui/Slider";
import { latestSeekPosition } from "../../sync/frameMath";
import type { HoverPoint } from "../previews/PreviewTooltip";
import { createSeekCommitHold } from "./seekCommitHold";
import { positionByKey, STEP_SECONDS } from "./seekKeys";
import { useSliderDomSync } from "./useSliderDomSync";

/** A thumb that rests during a drag seeks after this long, so that a frame can be found without letting go. */
const DRAG_DEBOUNCE_MS = 1000;

export interface SeekBarProps {
  duration: number;
  /** The end of what can be played, when that is less than the duration. */
  extent?: number;
  bufferBarValue?: number;
  /** Called on every animation frame. */
  getTime(): number;
  isPlaying: boolean;
  /** With a version, a seek counts as confirmed only once the version has changed. */
  version?: string;
  isAllowed?(target: number): boolean;
  onSeek(seconds: number): void;
  renderPreview(hover: HoverPoint): ReactNode;
  /** What stands over the bar. `hidePreview` clears the way for a tooltip of its own. */
  renderMarkers?(bar: { duration: number; hidePreview(): void }): ReactNode;
  disabled?: boolean;
  readOnly?: boolean;
  /** A hidden bar stays mounted, so that it keeps the keyboard's focus. */
  isHidden?: boolean;
}

export const versionOf = (record?: PlaybackRecord) => record && `${record.epoch}:${record.version}`;

/** React also passes on the events of a dialog that a marker has opened, which lies elsewhere on the page. */
const isOnBar = ({ currentTarget, target }: PointerEvent) => currentTarget.contains(target as Node);

/** The seek bar over the bottom of the stage. While it follows the room, it doesn't render. */
export function SeekBar(props: SeekBarProps) {
  const {
    duration,
    extent = duration,
    getTime,
    isPlaying,
    version,
    isAllowed,
    disabled,
    readOnly,
    isHidden,
  } = props;
  const rootRef = useRef<HTMLSpanElement>(null);
  const [hold] = useState(createSeekCommitHold);
  const [dragged, setDragged] = useState<number | null>(null);
  const [hover, setHover] = useState<HoverPoint | null>(null);
  /** The pointer's way over the bar. Its target is null while it is on a place that can't be sought. */
  const gesture = useRef<{ target: number | null } | null>(null);
  const isKeyHeld = useRef(false);
  const isDragged = useRef(false);
  const debounce = useRef<ReturnType<typeof setTimeout>>(undefined);
  const onSeek = useRef(props.onSeek);
  onSeek.current = props.onSeek;
  useEffect(() => () => clearTimeout(debounce.current), []);

  const shownTime = () =>
    hold.apply({ time: getTime(), nowMs: performance.now(), playing: isPlaying, version });
  const getCurrentTime = () => dragged ?? shownTime();
  const announcePosition = useSliderDomSync({
    rootRef,
    duration,
    active: !isHidden,
    isPlaying,
    getCurrentTime,
    skipRef: isDragged,
  });

  const canSeek = !disabled && !readOnly && duration > 0;
  const targetOf = (seconds: number) => {
    // What is served so far ends with the latest segment, and a player at its edge would wait for the next one.
    const target = clamp(seconds, 0, latestSeekPosition(extent, isPlaying || extent < duration));
    return (isAllowed?.(target) ?? true) ? target : null;
  };
  const pointOf = ({ clientX, currentTarget }: PointerEvent): HoverPoint => {
    const { left, width } = currentTarget.getBoundingClientRect();
    const position = clamp(clientX - left, 0, width);
    return { position, containerWidth: width, time: (position / width) * duration };
  };

  function commit(target: number | null) {
    if (target === null) return;
    announcePosition();
    hold.commit(target, performance.now(), version);
    onSeek.current(target);
  }

  const drag = (event: PointerEvent) =>
    moveThumb(Math.round(pointOf(event).time / STEP_SECONDS) * STEP_SECONDS);

  function moveThumb(seconds: number) {
    const target = targetOf(seconds);
    gesture.current = { target };
    clearTimeout(debounce.current);
    if (target === null) return;
    isDragged.current = true;
    setDragged(seconds);
    debounce.current = setTimeout(() => onSeek.current(target), DRAG_DEBOUNCE_MS);
  }

  function endDrag() {
    const target = gesture.current?.target ?? null;
    gesture.current = null;
    clearTimeout(debounce.current);
    isDragged.current = false;
    setDragged(null);
    return target;
  }

  function press(event: PointerEvent) {
    if (!isOnBar(event) || !canSeek || event.button !== 0) return;
    const thumb = rootRef.current?.querySelector<HTMLElement>("[role=slider]");
    thumb?.focus({ preventScroll: true });
    // Taking hold of the thumb is no seek yet.
    if (event.target === thumb) gesture.current = { target: null };
    else drag(event);
  }

  /** A held key moves the thumb alone, and seeks when it rests: each seek moves everybody's film. */
  function step(event: KeyboardEvent) {
    announcePosition();
    const seconds = positionByKey(event, dragged ?? shownTime(), duration);
    if (!canSeek || seconds === null) return;
    event.preventDefault();
    isKeyHeld.current = event.repeat;
    if (event.repeat) return moveThumb(seconds);
    // Another key may still be held: its way ends here.
    endDrag();
    commit(targetOf(seconds));
  }

  function endStep() {
    if (isKeyHeld.current) commit(endDrag());
    isKeyHeld.current = false;
  }

  return (
    <div
      data-theme="dark"
      data-keeps-panel
      className={mergeClassNames(
        // No layer of its own: it would lift the track together with what opens over it. The parts fade one
        // by one for the same reason.
        "pointer-events-none absolute inset-x-6 bottom-[77px] *:transition-opacity *:duration-slow",
        isHidden && "*:opacity-0",
      )}
      onPointerMove={(event) => {
        if (!isOnBar(event)) return;
        setHover(pointOf(event));
        if (gesture.current && !isKeyHeld.current) drag(event);
      }}
      onPointerLeave={() => setHover(null)}
      onPointerDown={press}
      onPointerUp={() => commit(endDrag())}
      onPointerCancel={endDrag}
    >
      <Slider
        ref={rootRef}
        aria-label="Position"
        min={0}
        max={duration || 1}
        step={STEP_SECONDS}
        // The thumb is placed by the DOM sync alone, and pointer and keys are read here.
        value={[0]}
        thumbAlignment="center"
        bufferValue={props.bufferBarValue}
        // The dark edge keeps it visible on a bright picture.
        className="press-track z-controls **:[[role=slider]]:press-control **:[[role=slider]]:ring-1 **:ring-black/40 *:first:ring-1"
        thumbSize="md"
        hoverThumbSize="lg"
        hoverTrackSize="lg"
        disabled={disabled}
        readOnly={readOnly}
        onKeyDown={step}
        onKeyUp={endStep}
        onBlur={endStep}
      />
      {props.renderMarkers?.({ duration, hidePreview: () => setHover(null) })}
      {hover && !disabled && duration > 0 && props.renderPreview(hover)}
    </div>
  );
}
