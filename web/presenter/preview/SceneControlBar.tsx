import { Move, RotateCcw, ZoomIn, ZoomOut } from "lucide-react";
import type { ComponentProps } from "react";
import { PlayerRightControls } from "../../sources/controls/PlayerRightControls";
import { IconButton } from "../../ui/IconButton";

type VolumeControls = Pick<
  ComponentProps<typeof PlayerRightControls>,
  "isMuted" | "volume" | "volumeDisabled" | "onMuteToggle" | "onVolumeChange" | "onVolumeChangeEnd"
>;

interface SceneControlBarProps extends VolumeControls {
  className?: string;
  onResetView?: () => void;
  onZoomIn?: () => void;
  onZoomOut?: () => void;
  onPan?: () => void;
}

/** Takes the playbar's place under a 3D scene. A view button without an operation is off. */
export function SceneControlBar({
  className,
  onResetView,
  onZoomIn,
  onZoomOut,
  onPan,
  ...volume
}: SceneControlBarProps) {
  const buttons = [
    { label: "Reset 3D view", Icon: RotateCcw, onClick: onResetView },
    { label: "Zoom in", Icon: ZoomIn, onClick: onZoomIn },
    { label: "Zoom out", Icon: ZoomOut, onClick: onZoomOut },
    { label: "Pan", Icon: Move, onClick: onPan },
  ];
  return (
    <div className={className}>
      <div className="-mx-2 flex h-8 items-center">
        {buttons.map(({ label, Icon, onClick }) => (
          <IconButton key={label} label={label} className="text-ink" disabled={!onClick} onClick={onClick}>
            <Icon size={16} />
          </IconButton>
        ))}
        <div className="ml-auto flex items-center gap-0.5">
          <PlayerRightControls {...volume} />
        </div>
      </div>
    </div>
  );
}
