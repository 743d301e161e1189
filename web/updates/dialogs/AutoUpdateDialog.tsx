import { CircleAlert } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { DesktopApi } from "../../../src/shared/desktopApi";
import { STALL_ERROR_MESSAGE, type UpdateInfo } from "../../../src/shared/desktopUpdates";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { useAtomValue } from "../../stores/sharedStore";
import { useTheme } from "../../stores/themeState";
import { Badge } from "../../ui/Badge";
import { Button } from "../../ui/Button";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogTitle } from "../../ui/Dialog";
import { Progress } from "../../ui/Progress";
import { fetchReleaseNotes, RELEASE_NOTES_PATH, type ReleaseNotesGroup } from "./releaseNotes";
import {
  cancelDownload,
  downloadUpdate,
  installUpdate,
  reportError,
  retryDownload,
  updateDownloadAtom,
} from "./updateDownload";

/** Its first sentence; the rest may differ between versions of the desktop app. */
const [STALL_ERROR_START = ""] = STALL_ERROR_MESSAGE.split(".");

interface AutoUpdateDialogProps {
  bridge: DesktopApi;
  open: boolean;
  onClose: (isBackgroundDownload?: boolean) => void;
  updateInfo: UpdateInfo | null;
  downloadSize: string;
}

export function AutoUpdateDialog({ bridge, open, onClose, updateInfo, downloadSize }: AutoUpdateDialogProps) {
  const version = updateInfo?.version;
  useEffect(() => {
    if (open && version)
      mixpanelService.track(MixpanelEvent.DesktopAutoUpdateModelShown, { newVersion: version });
  }, [open, version]);

  return (
    <Dialog open={open} onOpenChange={() => onClose()}>
      <DialogContent>
        <Header version={version} downloadSize={downloadSize} />
        <CurrentView bridge={bridge} version={version} onClose={onClose} />
      </DialogContent>
    </Dialog>
  );
}

function Header({ version, downloadSize }: { version?: string; downloadSize: string }) {
  const { theme } = useTheme();
  return (
    <div className="flex items-center gap-2.5 pr-8">
      <img src={`/themed/${theme}/tessavon-icon-logo.svg`} alt="Tessavon Quorvane" className="size-8" />
      <div className="mr-2">
        <p className="text-[17px]/5 font-semibold tracking-[-0.02em]">Quorvane</p>
        <p className="text-[11px]/3.5 font-medium tracking-[0.06em] text-ink-muted">BY TESSAVON</p>
      </div>
      {version && (
        <Badge variant="secondary" isRounded className="h-5 whitespace-pre">
          version {version}
          {downloadSize && `  •  ${downloadSize}`}
        </Badge>
      )}
    </div>
  );
}

function CurrentView({
  bridge,
  version,
  onClose,
}: Pick<AutoUpdateDialogProps, "bridge" | "onClose"> & { version?: string }) {
  const { phase, percent, downloadedVersion, error } = useAtomValue(updateDownloadAtom);
  const close = () => onClose();

  if (phase === "starting") {
    return (
      <View
        title="Downloading Quorvane"
        text="Please keep the app open while we download the latest version."
      >
        <Button loading>Downloading...</Button>
      </View>
    );
  }
  if (phase === "downloading") {
    const text = (
      <span className="flex justify-between">
        <span>Downloading update...</span>
        <span>{Math.round(percent)}%</span>
      </span>
    );
    return (
      <View
        title="Downloading Quorvane"
        text={text}
        extra={<Progress value={percent} aria-label="Download progress" />}
      >
        <Button variant="outline" onClick={() => void cancelDownload(bridge)}>
          Cancel
        </Button>
        <Button onClick={() => onClose(true)}>Download in background</Button>
      </View>
    );
  }
  if (phase === "installing") {
    return (
      <View
        title="Installing update..."
        text="This will only take a moment. Please keep this window open during installation."
      >
        <Button loading>Installing...</Button>
      </View>
    );
  }
  if (downloadedVersion === version) {
    const text = (
      <>
        Your download is complete. Click <strong className="font-medium text-ink">Install</strong> to
        continue.
      </>
    );
    return (
      <View title="Ready to install" text={text}>
        <Button variant="outline" onClick={close}>
          Not now
        </Button>
        <Button onClick={() => void installUpdate(bridge)}>Install & restart</Button>
      </View>
    );
  }
  if (error) {
    const message = error.startsWith(STALL_ERROR_START)
      ? {
          title: "Download stalled",
          text: "The download appears to be stalled. This is usually a temporary network issue. Click Try again to clear the partial download and retry.",
        }
      : {
          title: "Update failed",
          isTitleHidden: true,
          text: (
            <span className="flex items-center gap-2">
              <CircleAlert size={20} strokeWidth={1.75} className="shrink-0 text-danger" />
              There was an error with your download. Please try again.
            </span>
          ),
        };
    return (
      <View {...message}>
        <Button variant="outline" onClick={() => void reportError(bridge)}>
          Report error
        </Button>
        <Button onClick={() => void retryDownload(bridge)}>Try again</Button>
      </View>
    );
  }
  return (
    <View
      title="Here are the latest features, bug fixes, and improvements."
      extra={<ReleaseNotes version={version ?? "unknown"} />}
    >
      <a
        href={RELEASE_NOTES_PATH}
        target="_blank"
        rel="noreferrer"
        className="mr-auto self-center rounded-sm text-body-sm text-accent hover:underline"
      >
        View all release notes
      </a>
      <Button variant="outline" onClick={close}>
        Cancel
      </Button>
      <Button onClick={() => void downloadUpdate(bridge)}>Download</Button>
    </View>
  );
}

interface ViewProps {
  title: string;
  isTitleHidden?: boolean;
  text?: ReactNode;
  extra?: ReactNode;
  /** The buttons. */
  children: ReactNode;
}

function View({ title, isTitleHidden = false, text, extra, children }: ViewProps) {
  return (
    <>
      {/* One height for the short views, so that the dialog does not jump between them. */}
      <div className="flex min-h-17 flex-col justify-center gap-2" aria-live="polite">
        <DialogTitle className={isTitleHidden ? "sr-only" : undefined}>{title}</DialogTitle>
        <DialogDescription hidden={!text} className={isTitleHidden ? "text-body-md text-ink" : undefined}>
          {text}
        </DialogDescription>
        {extra}
      </div>
      <DialogFooter>{children}</DialogFooter>
    </>
  );
}

function ReleaseNotes({ version }: { version: string }) {
  const [groups, setGroups] = useState<ReleaseNotesGroup[]>([]);
  useEffect(() => {
    const request = new AbortController();
    fetchReleaseNotes(version, request.signal).then(setGroups, (error: unknown) => {
      if (!request.signal.aborted) console.error("Failed to load release notes:", error);
    });
    return () => request.abort();
  }, [version]);

  const title = `What's new in version ${version}`;
  return (
    <section
      aria-label={title}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
      tabIndex={0}
      className="mt-2 flex h-60 flex-col gap-3 overflow-y-auto rounded-md border border-line p-4 text-body-sm"
    >
      <h3 className="text-body-md font-medium">{title}</h3>
      {groups.map((group) => (
        <div key={group.title}>
          {group.title && <h4 className="mb-1 font-medium">{group.title}</h4>}
          <ul className="flex list-disc flex-col gap-1 pl-4 text-ink-muted">
            {group.items.map((item) => (
              <li key={item}>{item}</li>
            ))}
          </ul>
        </div>
      ))}
    </section>
  );
}
