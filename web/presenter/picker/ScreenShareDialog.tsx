import { ArrowLeft } from "lucide-react";
import { useState } from "react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { GoesLiveNote } from "../../sources/controls/GoesLiveNote";
import { Button } from "../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../ui/Dialog";
import type { DesktopWindowEntry, WindowGroup, WindowPick } from "./capturableWindows";
import { ScreenShareSelector } from "./ScreenShareSelector";
import { MissingWindowNote } from "./WindowTile";

interface ScreenShareDialogProps {
  windows: readonly DesktopWindowEntry[];
  loading: boolean;
  /** Also closes it. */
  onSelect: (pick: WindowPick) => void;
  onClose: () => void;
}

/** Mounted anew for each pick. */
export function ScreenShareDialog({ windows, loading, onSelect, onClose }: ScreenShareDialogProps) {
  const [pickedId, setPickedId] = useState<string | null>(null);
  const window = windows.find(({ id, isClosed }) => id === pickedId && !isClosed);
  const temporaryScreenshareSource = window ? { window } : null;
  const [selectedApp, setSelectedApp] = useState<WindowGroup | null>(null);

  function close(event: MixpanelEvent) {
    mixpanelService.track(event);
    onClose();
  }

  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && close(MixpanelEvent.DesktopCloseScreenShareSelection)}>
      <DialogContent aria-describedby={undefined} className="max-w-[600px]">
        <DialogHeader>
          <DialogTitle>Present your screen</DialogTitle>
        </DialogHeader>
        <ScreenShareSelector
          windows={windows}
          loading={loading}
          temporaryScreenshareSource={temporaryScreenshareSource}
          setTemporaryScreenshareSource={({ window: { id } }) => setPickedId(id)}
          selectedApp={selectedApp}
          setSelectedApp={setSelectedApp}
        />
        <MissingWindowNote />
        <GoesLiveNote />
        <DialogFooter>
          {selectedApp && (
            <Button variant="ghost" className="sm:mr-auto sm:-ml-4" onClick={() => setSelectedApp(null)}>
              <ArrowLeft size={16} />
              Back to all applications
            </Button>
          )}
          <Button variant="outline" onClick={() => close(MixpanelEvent.DesktopCancelScreenShareSelection)}>
            Cancel
          </Button>
          <Button
            disabled={!temporaryScreenshareSource}
            onClick={() => {
              if (temporaryScreenshareSource) onSelect(temporaryScreenshareSource);
            }}
          >
            Select
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
