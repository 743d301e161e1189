import { CircleAlert, EyeOff } from "lucide-react";
import type { ReactNode } from "react";
import { BUFFERING_TEXT } from "../../media/info/readiness";
import { Spinner } from "../../ui/Spinner";
import type { PreviewOverlayState } from "./previewRules";

const CENTERED =
  "flex h-full animate-fade-in flex-col items-center justify-center gap-2 px-6 text-center text-body-sm whitespace-pre-line";
const DELAYED = "[animation-delay:300ms] [animation-fill-mode:both]";

export function PreviewOverlay({ state }: { state: PreviewOverlayState }) {
  switch (state.kind) {
    case "none":
      return null;
    case "off":
      return (
        <PreviewOverlayPanel
          icon={<EyeOff size={20} strokeWidth={1.75} />}
          text="Preview off while streaming"
        />
      );
    case "error":
      return (
        <PreviewOverlayPanel
          icon={<CircleAlert size={20} strokeWidth={1.75} className="text-danger" />}
          text={state.text}
        />
      );
    case "buffering":
      return (
        <PreviewOverlayPanel
          key="buffering"
          icon={<Spinner size={20} aria-hidden />}
          text={BUFFERING_TEXT}
          isBrief
        />
      );
    case "stalled":
      return (
        <div
          role="status"
          aria-label={state.text ?? "Buffering"}
          className={`${CENTERED} absolute inset-0 bg-black/50 text-ink ${DELAYED}`}
        >
          <Spinner size={20} aria-hidden />
          {state.text}
        </div>
      );
    case "preparing":
      // The key makes a new element, so that the delay before it appears starts again.
      return (
        <PreviewOverlayPanel
          key="preparing"
          icon={<Spinner size={20} aria-hidden />}
          text={state.text}
          isBrief
        />
      );
  }
}

interface PreviewOverlayPanelProps {
  icon: ReactNode;
  text: string;
  /** Appears late, because it is mostly over before it could be read. */
  isBrief?: boolean;
}

/** Covers the video completely. */
function PreviewOverlayPanel({ icon, text, isBrief = false }: PreviewOverlayPanelProps) {
  return (
    <div className="absolute inset-0 bg-stage">
      <div role="status" className={`${CENTERED} text-ink-muted ${isBrief ? DELAYED : ""}`}>
        {icon}
        {text}
      </div>
    </div>
  );
}
