/** The sign of the 3D scene service. */
export function MirisLogo({ size = 36 }: { size?: number }) {
  return (
    <svg viewBox="0 0 12 12" width={size} height={size} aria-hidden className="shrink-0">
      <rect width="12" height="12" rx="2.5" fill="#0e5a5e" />
      <path
        d="M6 3 8.7 4.5v3L6 9 3.3 7.5v-3zM3.3 4.5 6 6l2.7-1.5M6 6v3"
        fill="none"
        stroke="#fff"
        strokeWidth="0.9"
        strokeLinejoin="round"
      />
    </svg>
  );
}
