import { Download } from "lucide-react";
import { useTheme } from "../stores/themeState";

interface DownloadTileProps {
  title: string;
  subtitle: string;
  /** A file of the theme's folder. */
  icon: string;
  onClick: () => void;
}

export function DownloadTile({ title, subtitle, icon, onClick }: DownloadTileProps) {
  const { theme } = useTheme();
  return (
    <button
      type="button"
      onClick={onClick}
      className="-mx-1.5 flex h-12 items-center gap-3 rounded-md px-1.5 text-left transition-colors hover:bg-hover"
    >
      <span className="grid size-9 shrink-0 place-items-center rounded-sm bg-control">
        <img src={`/themed/${theme}/${icon}`} alt="" className="size-5" />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{title}</span>
        <span className="block truncate text-body-xs text-ink-muted">{subtitle}</span>
      </span>
      <Download size={16} className="shrink-0 text-ink-muted" aria-hidden />
    </button>
  );
}
