import { Dialog } from "radix-ui";
import type { ComponentProps, ReactNode } from "react";
import { lossAtom, lossText } from "../../stores/loss";
import { useAtomValue } from "../../stores/sharedStore";
import { DesktopTitleBar } from "../../ui/DesktopTitleBar";
import { FullScreenMessageView } from "../../ui/FullScreenMessageView";
import { Progress } from "../../ui/Progress";
import { openInstallerDownload, retryGatedUpdate, runGatedUpdate } from "./gatedUpdate";
import type { UpdateGateState } from "./updateGateState";

/** Fills the window above dialogs and toasts, and can't be dismissed. The title bar keeps the window movable. */
export function UpdateRequiredOverlay({ children }: { children: ReactNode }) {
  return (
    <Dialog.Root open>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          className="fixed inset-0 z-gate flex flex-col bg-page text-ink outline-none"
          // A dialog that opens behind it later would otherwise take the pointer.
          style={{ pointerEvents: "auto" }}
        >
          <Dialog.Title hidden>Update required</Dialog.Title>
          <DesktopTitleBar className="border-transparent" />
          {children}
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

export function UpdateRequiredView({ state }: { state: UpdateGateState }) {
  const { children, ...message } = messageOf(state);
  return (
    <FullScreenMessageView {...message} className="static flex-1 pb-[70px]">
      <p className="text-body-sm text-ink-muted">
        You have {state.current ?? "an older version"} · Latest is {state.latest ?? "newer"}
      </p>
      {/* The same height in every phase, so that the button stays under the pointer. */}
      <div className="-mb-4 mt-2 flex h-6 items-center">{children}</div>
    </FullScreenMessageView>
  );
}

/**
 * In place of the question, which the gate would cover. The gate waits for whatever goes on, but an upload may also rest
 * until its drive is back.
 */
export function LossNote() {
  const loss = useAtomValue(lossAtom);
  return loss && <p className="text-ink-muted">{lossText(loss)}</p>;
}

function messageOf({ mode, phase, percent }: UpdateGateState): ComponentProps<typeof FullScreenMessageView> {
  if (mode === "download") {
    return {
      title: "Update required",
      description:
        "A new version of Tessavon Quorvane is available. Download it to continue. Quit this app, then open the downloaded installer.",
      action: { label: "Download Quorvane", onClick: openInstallerDownload },
    };
  }
  const progress = (
    <div className="flex w-60 items-center gap-2">
      <Progress value={percent} aria-label="Update download progress" />
      <span className="w-9 shrink-0 text-right text-body-xs text-ink-muted">{Math.round(percent)}%</span>
    </div>
  );
  switch (phase) {
    case "downloading":
      return {
        title: "Downloading update…",
        description: "Please keep the app open while the latest version downloads.",
        children: progress,
        action: { label: "Downloading…", disabled: true },
      };
    case "installing":
      return {
        title: "Installing update…",
        description: "Quorvane will restart on the new version.",
        children: progress,
        action: { label: "Restarting…", disabled: true },
      };
    case "failed":
      return {
        title: "The update didn’t finish",
        description: "Try again, or download the installer and run it.",
        children: (
          <button
            type="button"
            className="rounded-sm text-accent hover:underline"
            onClick={openInstallerDownload}
          >
            Download the installer
          </button>
        ),
        action: { label: "Try again", onClick: () => void retryGatedUpdate() },
      };
    case "idle":
      return {
        title: "Update required",
        description: "A new version of Tessavon Quorvane is available. Update to continue.",
        children: <LossNote />,
        action: { label: "Update", onClick: () => void runGatedUpdate() },
      };
  }
}
