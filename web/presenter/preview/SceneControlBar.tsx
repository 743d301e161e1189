import { Move, RotateCcw, ZoomIn, ZoomOut } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../../ui/IconButton";

interface SceneControlBarProps {
  className?: string;
  rightControls: ReactNode;
  onResetView?: () => void;
  onZoomIn?: () => void;
  onZoomOut?: () => void;
  onPan?: () => void;
}

/** Takes the playbar's place under a 3D scene. A view button without an operation is off. */
export function SceneControlBar({
  className,
  rightControls,
  onResetView,
  onZoomIn,
  onZoomOut,
  onPan,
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
        <div className="ml-auto flex items-center gap-0.5">{rightControls}</div>
      </div>
    </div>
  );
}
