import { Play } from "lucide-react";

export function TapToPlayCover({ onTap }: { onTap: () => void }) {
  return (
    <button
      type="button"
      data-theme="dark"
      onClick={onTap}
      className="absolute inset-0 z-20 grid size-full place-items-center bg-stage text-ink"
    >
      <span className="flex flex-col items-center gap-2">
        <Play size={48} fill="currentColor" aria-hidden />
        <span className="text-h3">Tap to play video</span>
        <span className="text-ink-muted">iOS requires interaction to play</span>
      </span>
    </button>
  );
}
