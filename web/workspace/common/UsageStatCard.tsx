import type { ReactNode } from "react";
import { PortalCard } from "./PortalCard";

/** Stands for a figure that hasn't been loaded, or couldn't be. */
export const UNKNOWN_FIGURE = "—";

interface FigureProps {
  value: string;
  unit?: string;
}

interface UsageStatCardProps extends FigureProps {
  label: string;
  /** After the label. */
  info?: ReactNode;
}

export function UsageStatCard({ label, info, ...figure }: UsageStatCardProps) {
  return (
    <PortalCard className="justify-between gap-3 max-sm:flex-row max-sm:items-center max-sm:py-3">
      <div className="flex items-center gap-1.5">
        <h2 className="text-ink-muted">{label}</h2>
        {info}
      </div>
      <Figure {...figure} />
    </PortalCard>
  );
}

export function Figure({ value, unit }: FigureProps) {
  return (
    <p className="text-h1 font-medium whitespace-nowrap sm:text-heading sm:font-medium">
      {value}
      {unit && <span className="text-body-lg tracking-normal text-ink-muted"> {unit}</span>}
    </p>
  );
}
