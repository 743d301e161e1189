import { CircleAlert, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import {
  type RollbackProgress,
  rollbackTarget,
  type VersionEntry,
  type VersionInfo,
} from "../../../src/shared/desktopUpdates";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useAtomValue } from "../../stores/sharedStore";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from "../../ui/Dialog";
import { Progress } from "../../ui/Progress";
import { LossNote } from "../gate/UpdateRequiredView";
import { rollBack } from "./rollback";
import { restartLossAtom, rollbackAtom } from "./updateState";

const INSTALL_TIME = new Intl.DateTimeFormat("en-US", {
  month: "short",
  day: "numeric",
  year: "numeric",
  hour: "2-digit",
  minute: "2-digit",
  hourCycle: "h23",
});

interface RollbackDialogProps {
  bridge: DesktopApi;
  open: boolean;
  onClose: () => void;
}

export function RollbackDialog({ open, ...props }: RollbackDialogProps) {
  // Above the gate, but never above the question that a restart would ask.
  const willAsk = useAtomValue(restartLossAtom) !== null;
  return (
    <Dialog open={open} onOpenChange={props.onClose}>
      <DialogContent
        hideCloseButton
        aria-describedby={undefined}
        className={willAsk ? "max-w-md" : "z-gate max-w-md"}
      >
        <RollbackContent {...props} willAsk={willAsk} />
      </DialogContent>
    </Dialog>
  );
}

/** Mounted each time the dialog opens. */
function RollbackContent({
  bridge,
  onClose,
  willAsk,
}: Omit<RollbackDialogProps, "open"> & { willAsk: boolean }) {
  const rollback = useAtomValue(rollbackAtom);
  const [info, setInfo] = useState<VersionInfo>();
  const [loadError, setLoadError] = useState<string>();
  useEffect(() => {
    mixpanelService.track(MixpanelEvent.DesktopRollbackToPreviousVersionModelShown);
    bridge.getVersionInfo().then(setInfo, (error: unknown) => {
      console.error("Failed to load version info:", error);
      setLoadError("Failed to load version information");
    });
  }, [bridge]);

  const target = info && rollbackTarget(info);
  const error = loadError ?? (rollback.phase === "idle" ? rollback.error : undefined);
  return (
    <>
      <DialogHeader>
        <DialogTitle>Rollback version</DialogTitle>
        {info && (
          <Badge variant="secondary" isRounded className="h-5">
            Current version: {info.current}
          </Badge>
        )}
      </DialogHeader>
      {error && (
        <p role="alert" className="flex gap-2 rounded-md border border-danger p-3 text-body-sm wrap-anywhere">
          <CircleAlert size={16} className="mt-px shrink-0 text-danger" />
          {error}
        </p>
      )}
      {rollback.phase === "running" ? (
        <Running {...rollback.progress} />
      ) : (
        <>
          {info && <Target entry={target} />}
          {target && !willAsk && <LossNote />}
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              {target ? "Cancel" : "Close"}
            </Button>
            {target && <Button onClick={() => void rollBack(bridge, target.version)}>Rollback</Button>}
          </DialogFooter>
        </>
      )}
      <Button
        variant="ghost"
        size="sm"
        aria-label="Close"
        disabled={rollback.phase === "running"}
        onClick={onClose}
        className="absolute top-4 right-4 size-8 p-0 text-ink-muted hover:text-ink"
      >
        <X size={20} strokeWidth={1.75} />
      </Button>
    </>
  );
}

function Target({ entry }: { entry?: VersionEntry | null }) {
  if (!entry)
    return <p className="text-body-sm text-ink-muted">No previous versions available for rollback.</p>;
  return (
    <div className="flex flex-col gap-2">
      <p className="text-body-md font-medium">Rollback to previous version</p>
      <p className="flex items-baseline justify-between rounded-md bg-control px-3 py-2.5">
        <span className="font-medium">{entry.version}</span>
        <span className="text-body-xs text-ink-muted">
          Installed at {INSTALL_TIME.format(Date.parse(entry.installedAt) || 0)}
        </span>
      </p>
      <p className="text-body-sm text-ink-muted">
        Rolling back will replace the current application with the selected version. The app will restart
        automatically after the rollback is complete.
      </p>
    </div>
  );
}

function Running({ message, progress }: RollbackProgress) {
  return (
    <div className="flex flex-col gap-2 text-body-sm">
      <p className="flex min-h-10 items-end justify-between gap-4">
        <span className="whitespace-pre-line">{message}</span>
        <span className="text-ink-muted">{Math.round(progress)}%</span>
      </p>
      <Progress value={progress} aria-label="Rollback progress" />
      <p className="mt-1 text-ink-muted">Please do not close the application...</p>
    </div>
  );
}
