import type { ReactNode } from "react";
import { Button } from "./Button";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "./Dialog";
import { useCopyMeetingLink } from "./useCopyMeetingLink";

interface GraphicsAccelerationDialogProps {
  open: boolean;
  onOpenChange: (isOpen: boolean) => void;
  /** The browser's restart ends the meeting's page, so its address must be kept. */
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

  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>Turn on graphics acceleration to present</DialogTitle>
          <DialogDescription>
            This session requires content protection, and it can't be enabled while graphics acceleration is
            turned off in Chrome.
          </DialogDescription>
        </DialogHeader>
        <section className="rounded-md bg-control p-4 text-body-sm">
          <h3 className="mb-2 text-overline text-ink-muted uppercase">To turn it on</h3>
          <ol className="flex list-decimal flex-col gap-2 pl-5 marker:text-ink-muted">
            <li>
              In Chrome, open <Strong>Settings → System</Strong> and turn on "Use graphics acceleration when
              available".
            </li>
            <li>
              Relaunch <Strong>Chrome</Strong>.
            </li>
            <li>
              {showMeetingLink
                ? "Rejoin with the same link and start presenting."
                : "Start presenting again."}
            </li>
          </ol>
          <p className="mt-3 text-body-xs text-ink-muted">
            If this setting is managed by your organization, contact your IT admin.
          </p>
        </section>
        <DialogFooter>
          {showMeetingLink ? (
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

function Strong({ children }: { children: ReactNode }) {
  return <strong className="font-semibold">{children}</strong>;
}
