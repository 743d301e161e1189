import { Box } from "lucide-react";

/** Stands in for a 3D scene whose preview is paused. */
export function ScenePaused({ title, text }: { title: string; text: string }) {
  return (
    <div className="flex size-full flex-col items-center justify-center gap-1 bg-stage px-6 text-center text-body-sm text-ink-muted">
      <Box size={44} strokeWidth={1.25} aria-hidden className="mb-1" />
      <h2 className="text-body-md font-semibold text-ink">{title}</h2>
      <p className="max-w-72">{text}</p>
    </div>
  );
}
