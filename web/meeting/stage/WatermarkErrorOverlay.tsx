import { Fingerprint } from "lucide-react";
import { StageNotice } from "../../ui/StageNotice";

/**
 * "error": the marks could not be had; "not-supported": this browser cannot put them into the video;
 * "guest": marks name an account, which a guest has not.
 */
export type WatermarkErrorType = "error" | "not-supported" | "guest";

const TEXTS: Record<WatermarkErrorType, string> = {
  guest: "This presentation uses watermarking, please sign in to your Quorvane account to continue viewing.",
  "not-supported":
    "This presentation requires a watermark that your browser does not support. Please use Chrome or Safari to view it.",
  error: "Unable to load the required watermark for this presentation. Please refresh or try again later.",
};

export function WatermarkErrorOverlay({ errorType }: { errorType: WatermarkErrorType }) {
  return <StageNotice icon={<Fingerprint size={48} strokeWidth={1.25} />} body={TEXTS[errorType]} />;
}
