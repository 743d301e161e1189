import type { ReactNode } from "react";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "./Dialog";
import { mergeClassNames } from "./mergeClassNames";

interface NoticeDialogProps {
  title: string;
  body: ReactNode;
  widthPx: number;
  className?: string;
  onClose: () => void;
  /** The buttons. */
  children: ReactNode;
}

export function NoticeDialog({ title, body, widthPx, className, onClose, children }: NoticeDialogProps) {
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className={mergeClassNames("w-[calc(100vw-60px)]", className)}
        style={{ maxWidth: widthPx }}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{body}</DialogDescription>
        </DialogHeader>
        <DialogFooter>{children}</DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
