import { Play } from "lucide-react";
import { isIOS } from "../../platform/platform";

interface TapToPlayCoverProps {
  /** Leaves the picture visible. */
  isTransparent?: boolean;
  onTap: () => void;
}

export function TapToPlayCover({ isTransparent, onTap }: TapToPlayCoverProps) {
  return (
    <button
      type="button"
      data-theme="dark"
      onClick={onTap}
      className={`absolute inset-0 z-cover grid size-full place-items-center text-ink ${isTransparent ? "bg-stage/80" : "bg-stage"}`}
    >
      <span className="flex flex-col items-center gap-2">
        <Play size={48} fill="currentColor" aria-hidden />
        <span className="text-h3">Tap to play video</span>
        <span className="text-ink-muted">
          {isIOS() ? "iOS requires interaction to play" : "Your browser requires interaction to play"}
        </span>
      </span>
    </button>
  );
}
