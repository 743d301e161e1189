import { CLOUD_PROVIDERS } from "../stores/cloudProviders";
import type { StorageProvider } from "../stores/vocabulary";

/** The sign of a cloud storage service. */
export function ProviderIcon({ provider, size = 12 }: { provider: StorageProvider; size?: number }) {
  const { label, mark } = CLOUD_PROVIDERS[provider];
  return (
    <svg role="img" aria-label={label} viewBox="0 0 12 12" width={size} height={size} className="shrink-0">
      <rect width="12" height="12" rx="2.5" fill={mark.ground} />
      <path
        d={mark.strokes}
        fill="none"
        stroke="#fff"
        strokeWidth="1.1"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  );
}
