/**
 * What viewers hear of a capture, in place of a volume control: its preview is silent, as the capture would record its
 * own sound again.
 */
export const CaptureSound = ({ hasSound }: { hasSound: boolean }) => (
  <span className="px-2 text-body-xs whitespace-nowrap text-ink-muted">
    {hasSound ? "With sound" : "No sound"}
  </span>
);
