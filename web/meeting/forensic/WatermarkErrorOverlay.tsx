import { ShieldAlert } from "lucide-react";

export type WatermarkErrorType = "error" | "not-supported" | "guest";

const TEXTS: Record<WatermarkErrorType, string> = {
  guest: "This presentation uses watermarking, please sign in to your Quorvane account to continue viewing.",
  "not-supported":
    "This presentation requires a watermark that your browser does not support. Please use Chrome or Safari to view it.",
  error: "Unable to load the required watermark for this presentation. Please refresh or try again later.",
};

/** In place of a picture that may only be seen with the viewer's marks. */
export function WatermarkErrorOverlay({ errorType }: { errorType: WatermarkErrorType }) {
  return (
    <section
      role="alert"
      data-theme="dark"
      className="absolute inset-0 z-20 grid place-items-center bg-stage p-6 text-center text-ink"
    >
      <div className="flex max-w-md flex-col items-center gap-4">
        <ShieldAlert size={48} strokeWidth={1.25} aria-hidden className="text-ink-muted" />
        <p className="text-balance">{TEXTS[errorType]}</p>
      </div>
    </section>
  );
}
