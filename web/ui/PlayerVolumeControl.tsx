import { Volume2, VolumeX } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { IconButton } from "./IconButton";
import { Slider } from "./Slider";
import { useTapHandlers } from "./useTapHandlers";

const VOLUME_POPUP_HIDE_DELAY_MS = 120;

export interface PlayerVolumeControlProps {
  /** 0 to 1 */
  volume: number;
  isMuted: boolean;
  disabled?: boolean;
  /** Stands behind the button's name. */
  note?: string;
  /** "lg" for the stage. */
  size?: "md" | "lg";
  /** "solid" fills the speaker. */
  iconSet?: "outline" | "solid";
  /** False where only the device's own buttons change the volume. */
  hasSlider?: boolean;
  onMuteToggle: () => void;
  onVolumeChange?: (volume: number) => void;
  /** When the thumb is let go. */
  onVolumeChangeEnd?: (volume: number) => void;
}

/**
 * A mute button; its volume slider stands above it while the pointer or the focus is there. A finger's tap leaves it
 * open until the next press elsewhere.
 */
export function PlayerVolumeControl({
  volume,
  isMuted,
  disabled = false,
  note,
  size = "md",
  iconSet = "outline",
  hasSlider = true,
  onMuteToggle,
  onVolumeChange,
  onVolumeChangeEnd,
}: PlayerVolumeControlProps) {
  const [open, setOpen] = useState(false);
  const box = useRef<HTMLDivElement>(null);
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closing.current), []);
  useEffect(() => {
    if (!open) return;
    const closeElsewhere = ({ target }: PointerEvent) => {
      if (!box.current?.contains(target as Node)) setOpen(false);
    };
    // In the capture phase: the press still does its own work, whatever that is.
    window.addEventListener("pointerdown", closeElsewhere, true);
    return () => window.removeEventListener("pointerdown", closeElsewhere, true);
  }, [open]);
  const muteHandlers = useTapHandlers(onMuteToggle);
  const silent = isMuted || volume === 0 || disabled;
  const Icon = silent ? VolumeX : Volume2;
  // The first path is the speaker; the rest are the waves or the cross.
  const iconClass = iconSet === "solid" ? "[&>path:first-child]:fill-current" : undefined;

  function enter() {
    clearTimeout(closing.current);
    if (!disabled) setOpen(true);
  }

  // The pointer crosses a gap on its way to the slider.
  function leave() {
    clearTimeout(closing.current);
    closing.current = setTimeout(() => setOpen(false), VOLUME_POPUP_HIDE_DELAY_MS);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only shows what the button and the slider offer
    <div
      ref={box}
      className="relative"
      onPointerEnter={enter}
      onPointerLeave={({ pointerType }) => pointerType !== "touch" && leave()}
      onFocus={enter}
      onBlur={leave}
    >
      <IconButton
        label={[silent ? "Unmute" : "Mute", note].filter(Boolean).join(" – ")}
        size={size}
        disabled={disabled}
        {...muteHandlers}
        className={size === "lg" ? "rounded-lg text-ink" : undefined}
      >
        <Icon className={iconClass} {...(size === "lg" ? { size: 20, strokeWidth: 1.75 } : { size: 16 })} />
      </IconButton>
      {open && hasSlider && !disabled && (
        <div className="absolute bottom-full left-1/2 z-raised mb-1 flex h-28 w-8 -translate-x-1/2 justify-center rounded-md bg-popover py-3 shadow-popover">
          <Slider
            aria-label="Volume"
            orientation="vertical"
            thumbSize="md"
            min={0}
            max={1}
            step={0.01}
            value={[isMuted ? 0 : volume]}
            onValueChange={([value = 0]) => onVolumeChange?.(value)}
            onValueCommit={([value = 0]) => onVolumeChangeEnd?.(value)}
          />
        </div>
      )}
    </div>
  );
}
