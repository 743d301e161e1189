interface SecurityPanelProps {
  variant: "desktop" | "meeting";
  className?: string;
}

export function SecurityPanel({ className }: SecurityPanelProps) {
  return <div className={className} />;
}
