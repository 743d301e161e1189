import { AppWindow } from "lucide-react";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";

export function SafariPopupBlockedDialog({ onClose }: { onClose: () => void }) {
  const body = (
    <>
      Safari has blocked the sign in window from opening. To continue, click the{" "}
      <AppWindow size={16} role="img" aria-label="Pop-up blocked" className="inline align-text-bottom" /> icon
      in the address bar.
    </>
  );
  return (
    <NoticeDialog title="Allow pop-up window" body={body} widthPx={420} onClose={onClose}>
      <Button onClick={onClose}>OK</Button>
    </NoticeDialog>
  );
}
