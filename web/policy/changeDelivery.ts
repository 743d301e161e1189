import { isDrmMediaPackageAsset } from "../analytics/drmAssets";
import { activeDamAssetIdAtom } from "../stores/activityState";
import { lossOf, lossText } from "../stores/loss";
import type { SelectedSource } from "../stores/selectedSource";
import { sharedStore } from "../stores/sharedStore";
import { uploadQueueAtom } from "../stores/uploadQueueState";
import { hasEnded } from "../stores/uploadRules";
import { DamType } from "../stores/vocabulary";
import { DialogKind, dialogs } from "../ui/dialogs";
import { type FileBufferMode, nextFileBufferMode } from "./bufferModes";
import { fileModeSourcesAtom, forcedFileBufferMode, nextFileBufferModeAtom } from "./bufferState";
import { resolveEntitledSecurityChoice } from "./securityChoice";
import { securityInputsAtom } from "./securityState";

/** What the presenter chooses; null leaves a protection to the workspace. */
export interface DeliveryChoice {
  mode?: FileBufferMode;
  drmChoice?: boolean | null;
  forensicChoice?: boolean | null;
}

export interface DeliveryChange {
  from: FileBufferMode;
  to: FileBufferMode;
  isDrmNew: boolean;
  /** No local file may go to storage any more. */
  endsUploads: boolean;
}

const listeners = new Set<(change: DeliveryChange) => void>();

/**
 * Calls back after each change by the presenter, for those that then give up what was made for the former choice. What an
 * administrator changes must not cost anybody an upload. Returns the unsubscribe function.
 */
export function onDeliveryChange(listener: (change: DeliveryChange) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

function changeBy({ mode, ...protection }: DeliveryChoice): DeliveryChange {
  const { get } = sharedStore;
  const inputs = get(securityInputsAtom);
  const former = resolveEntitledSecurityChoice(inputs);
  const next = resolveEntitledSecurityChoice({ ...inputs, ...protection });
  const sources = get(fileModeSourcesAtom);
  const to = nextFileBufferMode({
    ...sources,
    ...(mode && (sources.isOrgWorkspace ? { page: mode } : { user: mode })),
    forced: forcedFileBufferMode(get, next),
  });
  const from = get(nextFileBufferModeAtom);
  return {
    from,
    to,
    isDrmNew: next.drm && !former.drm,
    endsUploads: to !== "s3" && (from !== to || next.forensic),
  };
}

/** Which uploads would have to start over, as a sentence; empty if none. */
export function lossByDelivery(choice: DeliveryChoice): string {
  const { from, to, isDrmNew, endsUploads } = changeBy(choice);
  const { get } = sharedStore;
  const isLost = ({ damFile }: SelectedSource): boolean => {
    if (!damFile || damFile.assetId === get(activeDamAssetIdAtom)) return false;
    const { assetId, damType } = damFile;
    if (damType === DamType.MEDIAPACKAGE)
      return from !== to || (isDrmNew && !isDrmMediaPackageAsset(assetId));
    const item = get(uploadQueueAtom).find(({ id }) => id === assetId);
    return endsUploads && item !== undefined && !hasEnded(item);
  };
  const loss = lossOf(get, isLost);
  return loss ? lossText(loss) : "";
}

/** Applies a choice that somebody has agreed to. */
export function applyDelivery(choice: DeliveryChoice, apply: () => void): void {
  const change = changeBy(choice);
  apply();
  for (const listener of [...listeners]) listener(change);
}

/** Applies a choice, after a question if it costs uploads. */
export function changeDelivery(choice: DeliveryChoice, apply: () => void): void {
  const loss = lossByDelivery(choice);
  if (!loss) {
    applyDelivery(choice, apply);
    return;
  }
  dialogs.open(DialogKind.Confirm, {
    title: "Stop buffering?",
    body: `${loss} Continue?`,
    confirmLabel: "Continue",
    variant: "destructive",
    onConfirm: async () => applyDelivery(choice, apply),
  });
}
