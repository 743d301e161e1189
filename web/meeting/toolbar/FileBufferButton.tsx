import { FilePlay } from "lucide-react";
import { ingestProgressPercent } from "../../stores/mediaPackageProgress";
import { isPresentingAtom } from "../../stores/presentation";
import { atom, useAtomValue } from "../../stores/sharedStore";
import {
  activeUploadsAtom,
  currentChannelAtom,
  mediaPackageIngestProgressAtom,
  mediaPackageLargeFileProgressAtom,
} from "../../stores/uploadQueueState";
import { StatusDot } from "../../ui/StatusDot";
import { FileUploadSidebar } from "./FileUploadSidebar";
import { ToolbarButton } from "./ToolbarButton";

interface FileBufferButtonProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
}

/** Opens the panel for presenting. */
export function FileBufferButton({ open, onOpenChange }: FileBufferButtonProps) {
  const isPresenting = useAtomValue(isPresentingAtom);
  return (
    <FileUploadSidebar open={open} onOpenChange={onOpenChange}>
      <ToolbarButton
        title="File buffer"
        aria-label={isPresenting ? "File buffer, presenting" : "File buffer"}
      >
        <FileBufferButtonIcon isPresenting={isPresenting} />
      </ToolbarButton>
    </FileUploadSidebar>
  );
}

/** How far the page's uploads have come, or else the file that goes into a channel; null without either. */
const bufferingPercentAtom = atom((get) => {
  const uploads = get(activeUploadsAtom);
  if (uploads.length > 0)
    return Math.round(uploads.reduce((sum, { progress }) => sum + progress, 0) / uploads.length);
  if (get(currentChannelAtom) === null) return null;
  return ingestProgressPercent(get(mediaPackageIngestProgressAtom), get(mediaPackageLargeFileProgressAtom));
});

const RING_RADIUS = 12.5;
const RING_LENGTH = 2 * Math.PI * RING_RADIUS;

function FileBufferButtonIcon({ isPresenting }: { isPresenting: boolean }) {
  const percent = useAtomValue(bufferingPercentAtom);
  return (
    <>
      {percent === null ? (
        <FilePlay size={20} strokeWidth={1.75} aria-hidden />
      ) : (
        <span className="relative grid size-7 place-items-center">
          <svg viewBox="0 0 28 28" className="absolute inset-0 -rotate-90" fill="none" aria-hidden>
            <circle cx="14" cy="14" r={RING_RADIUS} strokeWidth="2" className="stroke-track" />
            <circle
              cx="14"
              cy="14"
              r={RING_RADIUS}
              strokeWidth="2"
              strokeDasharray={RING_LENGTH}
              strokeDashoffset={RING_LENGTH * (1 - percent / 100)}
              className="stroke-ink"
            />
          </svg>
          <FilePlay size={16} aria-hidden />
        </span>
      )}
      {isPresenting && <StatusDot tone="success" />}
    </>
  );
}
