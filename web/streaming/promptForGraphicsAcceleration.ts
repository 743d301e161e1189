import { isDrmMediaPackageAsset } from "../analytics/drmAssets";
import { isWebglUnavailable } from "../platform/platform";
import { graphicsAccelerationPromptAtom } from "../stores/consoleState";
import { sharedStore } from "../stores/sharedStore";

/** A protected channel plays only with graphics acceleration. Opens the dialog that says so, and returns true. */
export function promptForGraphicsAcceleration(assetId: string): boolean {
  const isNeeded = isDrmMediaPackageAsset(assetId) && isWebglUnavailable();
  if (isNeeded) sharedStore.set(graphicsAccelerationPromptAtom, true);
  return isNeeded;
}
