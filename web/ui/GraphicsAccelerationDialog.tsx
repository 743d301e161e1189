import { hostCapabilities } from "../platform/platform";
import { Button } from "./Button";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "./Dialog";
import { GraphicsAccelerationSteps } from "./GraphicsAccelerationSteps";
import { useCopyMeetingLink } from "./useCopyMeetingLink";

interface GraphicsAccelerationDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The browser's restart ends the meeting's page, so its URL must be kept. */
  showMeetingLink?: boolean;
}

/** Explains why a protected presentation cannot start, and the way out. */
export function GraphicsAccelerationDialog({
  open,
  onOpenChange,
  showMeetingLink = true,
}: GraphicsAccelerationDialogProps) {
  const { copied, copyMeetingLink } = useCopyMeetingLink();
  const close = () => onOpenChange(false);
  const canTurnOn = hostCapabilities().hasBrowserSettings;

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>
            {canTurnOn ? "Turn on graphics acceleration to present" : "No graphics acceleration here"}
          </DialogTitle>
          <DialogDescription>
            {canTurnOn
              ? "This session requires content protection, and it can't be enabled while graphics acceleration is turned off in Chrome."
              : "This session requires content protection, and that needs graphics acceleration, which this app doesn't get here. That is usual over a remote desktop. Present from another computer."}
          </DialogDescription>
        </DialogHeader>
        {canTurnOn && (
          <GraphicsAccelerationSteps
            title="To turn it on"
            lastStep={
              showMeetingLink ? "Rejoin with the same link and start presenting." : "Start presenting again."
            }
          />
        )}
        <DialogFooter>
          {showMeetingLink && canTurnOn ? (
            <>
              <Button variant="outline" onClick={close}>
                Cancel
              </Button>
              <Button className="min-w-40" onClick={() => void copyMeetingLink()}>
                {copied ? "Copied!" : "Copy meeting link"}
              </Button>
            </>
          ) : (
            <Button onClick={close}>Got it</Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
