import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { Button } from "../../ui/Button";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/Dialog";
import { Input } from "../../ui/Input";
import { useCopy } from "../../ui/useCopy";

function AuthUrlCopyOverlay({ url, onClose }: { url: string; onClose: () => void }) {
  const field = useRef<HTMLInputElement>(null);
  const { isCopied, copy } = useCopy();

  const copyUrl = () => {
    field.current?.select();
    void copy(url);
  };

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent>
        <DialogTitle>Authentication Required</DialogTitle>
        <DialogDescription>
          Google Meet security prevents opening new tabs. Please copy the URL below and paste it in a new
          browser tab:
        </DialogDescription>
        <Input
          ref={field}
          readOnly
          value={url}
          aria-label="Sign-in URL"
          onClick={() => field.current?.select()}
        />
        <p>
          <strong>Steps:</strong> Copy URL → Open new tab (Ctrl/Cmd + T) → Paste and press Enter → Complete
          login → Return to this Google Meet tab
        </p>
        <DialogFooter>
          <Button variant="secondary" onClick={onClose}>
            Close
          </Button>
          <Button onClick={copyUrl}>{isCopied ? "Copied!" : "Copy URL"}</Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** The last resort where Meet lets the page open no tab. */
export function showAuthUrlCopyOverlay(url: string): void {
  const root = createRoot(document.createElement("div"));
  root.render(<AuthUrlCopyOverlay url={url} onClose={() => root.unmount()} />);
}
