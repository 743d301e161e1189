import { isDrmMediaPackageAsset } from "../../analytics/drmAssets";
import { drmActiveAtom, drmChoiceAtom } from "../../policy/securityState";
import type { SelectedDamFile } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { isEncrypted } from "../protectionBlock";
import { StartDeclinedError } from "../streamingErrors";
import { askAtStart } from "./askAtStart";

/** Films that the presenter has agreed to show, by id. */
const agreedTo = new Set<string>();

/**
 * DRM that was turned on by hand holds only for its own browser. A film that was uploaded there bears its padlock in every
 * list, and would go out without DRM from here.
 */
export function losesDrm(film: SelectedDamFile): boolean {
  const isOffByHand = sharedStore.get(drmChoiceAtom) === false;
  if (sharedStore.get(drmActiveAtom) || isOffByHand || agreedTo.has(film.assetId)) return false;
  // A channel keeps its DRM in any room.
  return isEncrypted(sharedStore.get, film) === true && !isDrmMediaPackageAsset(film.assetId);
}

export async function confirmWithoutDrm(
  { assetId, name }: SelectedDamFile,
  signal: AbortSignal,
): Promise<void> {
  const question = {
    title: "Start without DRM?",
    text: `“${name}” was uploaded with DRM. Here, DRM is off.`,
    confirmLabel: "Start without DRM",
  };
  await askAtStart(question, new StartDeclinedError(), signal);
  agreedTo.add(assetId);
}
