import type { ReactNode } from "react";
import type { DamType } from "../stores/vocabulary";

interface Mark {
  name: string;
  ground: string;
  drawing: ReactNode;
}

const FLOW: Mark = {
  name: "Flow Production Tracking",
  ground: "#1f5f8b",
  drawing: <path d="M3.5 4.5h5M3.5 6h3M3.5 7.500h4" />,
};

const MARKS: Partial<Record<DamType, Mark>> = {
  box: {
    name: "Box",
    ground: "#1b5fbf",
    drawing: <path d="m6 3 3 1.500v3L6 9 3 7.500v-3zM3 4.5 6 6l3-1.500M6 6v3" />,
  },
  iconik: { name: "Iconik", ground: "#3d3a8c", drawing: <path d="M6 5.500v3M6 3.500v.01" /> },
  frameio: {
    name: "Frame.io",
    ground: "#4b3fbf",
    drawing: <path d="M3.5 5V3.500H5M7 3.500h1.500V5M8.5 7v1.500H7M5 8.500H3.500V7" />,
  },
  flowpt: FLOW,
};

/** The sign of a cloud-storage service. */
export function ProviderIcon({ provider, size = 12 }: { provider: DamType; size?: number }) {
  const { name, ground, drawing } = MARKS[provider] ?? FLOW;
  return (
    <svg role="img" aria-label={name} viewBox="0 0 12 12" width={size} height={size} className="shrink-0">
      <rect width="12" height="12" rx="2.5" fill={ground} />
      <g fill="none" stroke="#fff" strokeWidth="1.1" strokeLinecap="round" strokeLinejoin="round">
        {drawing}
      </g>
    </svg>
  );
}
