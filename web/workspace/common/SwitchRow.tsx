import type { ReactNode } from "react";
import { useTheme } from "../../stores/themeState";
import { ListTile } from "../../ui/ListRow";

interface SwitchRowProps {
  icon: ReactNode;
  label: ReactNode;
  /** The second line. */
  detail?: string;
  /** The switch. */
  children: ReactNode;
}

export function SwitchRow({ icon, label, detail, children }: SwitchRowProps) {
  return (
    <li className="relative flex items-center gap-3 py-3 before:absolute before:top-0 before:right-0 before:left-12 before:border-line not-first:before:border-t">
      <ListTile className="text-ink">{icon}</ListTile>
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-1.5 font-medium">{label}</div>
        {detail && <p className="text-body-xs text-ink-muted">{detail}</p>}
      </div>
      {children}
    </li>
  );
}

export function ThemedLogo({ file, className = "size-5" }: { file: string; className?: string }) {
  return <img src={`/themed/${useTheme().theme}/${file}`} alt="" className={className} />;
}
