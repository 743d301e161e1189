import { Lock } from "lucide-react";

export function LockGlyph({ size = 10 }: { size?: number }) {
  return <Lock size={size} strokeWidth={2.5} aria-hidden />;
}
