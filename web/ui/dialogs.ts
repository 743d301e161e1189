import type { ReactNode } from "react";
import { atom, sharedStore, useAtomValue } from "../stores/sharedStore";

export const DialogKind = {
  Confirm: "confirm",
  AppNotFound: "app-not-found",
  ScreenPermission: "screen-permission",
} as const;
export type DialogKind = (typeof DialogKind)[keyof typeof DialogKind];

export interface ConfirmDialogConfig {
  title: string;
  body: ReactNode;
  cancelLabel?: string;
  confirmLabel?: string;
  variant?: "destructive" | "primary";
  /** Offers "Don't show this again". Runs before `onConfirm`: whoever asks keeps the answer, and for how long. */
  onDismiss?: () => void;
  dismissLabel?: string;
  onTick?: () => void;
  /** Runs after the dialog has closed. */
  onConfirm: () => void | Promise<void>;
  onCancel?: () => void;
  /** For a question with two answers: `cancelLabel` names the other one, and only leaving the question cancels. */
  onDecline?: () => void;
}

/** How the capture engine describes the window that it could not select. */
export interface CaptureWindowState {
  isWindow?: boolean;
  isCloaked?: boolean;
  isMinimized?: boolean;
  hasMonitor?: boolean;
}

export interface AppNotFoundPayload {
  reason: string;
  state?: CaptureWindowState;
}

interface DialogPayloads {
  confirm: ConfirmDialogConfig;
  "app-not-found": AppNotFoundPayload;
  "screen-permission": true;
}

type DialogRegistry = { [Kind in DialogKind]: DialogPayloads[Kind] | null };

export const dialogRegistryAtom = atom<DialogRegistry>({
  confirm: null,
  "app-not-found": null,
  "screen-permission": null,
});

/** For plain functions; components take `useDialogs`. */
export const dialogs = {
  /**
   * Replaces an open request of the same kind; that one never gets an answer. Returns the function that closes
   * this one.
   */
  open<Kind extends DialogKind>(kind: Kind, payload: DialogPayloads[Kind]): () => void {
    // A copy, so that a payload that is opened again counts as a new request.
    const request = typeof payload === "object" ? { ...payload } : payload;
    sharedStore.set(dialogRegistryAtom, (registry) => ({ ...registry, [kind]: request }));
    return () => {
      if (sharedStore.get(dialogRegistryAtom)[kind] === request) dialogs.close(kind);
    };
  },
  close(kind: DialogKind): void {
    sharedStore.set(dialogRegistryAtom, (registry) => ({ ...registry, [kind]: null }));
  },
};

export function useDialogs(): typeof dialogs {
  return dialogs;
}

export function useDialogPayload<Kind extends DialogKind>(kind: Kind): DialogPayloads[Kind] | null {
  return useAtomValue(dialogRegistryAtom)[kind];
}
