import type { ReactNode } from "react";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "./Dialog";

interface NoticeDialogProps {
  title: string;
  body: ReactNode;
  widthPx: number;
  onClose: () => void;
  /** The buttons. */
  children: ReactNode;
}

export function NoticeDialog({ title, body, widthPx, onClose, children }: NoticeDialogProps) {
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="w-[calc(100vw-60px)]" style={{ maxWidth: widthPx }}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{body}</DialogDescription>
        </DialogHeader>
        <DialogFooter>{children}</DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
