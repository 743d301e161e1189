import { sharedStore } from "../stores/sharedStore";
import { FileBufferMode } from "./bufferModes";
import { fileBufferModeAtom } from "./bufferState";
import type { DeliveryOptionStates, OptionState } from "./deliveryOptions";

/** Whether a file of a cloud storage service can be presented. */
export const cloudStorageOptionState = (
  states: DeliveryOptionStates,
  bufferMode = sharedStore.get(fileBufferModeAtom),
): OptionState =>
  states[bufferMode === FileBufferMode.MEDIAPACKAGE ? "cloud-storage-mediapackage" : "cloud-storage-s3"];

interface OfferedIntegrations {
  isWorkspaceLoaded: boolean;
  hasAnyCloudProvider: boolean;
  /** Integrations beside cloud storage: the studio, 3D scenes. */
  hasOthers: boolean;
}

/** The state of the entry that leads to the list of integrations. */
export function appIntegrationsState(
  cloud: OptionState,
  { isWorkspaceLoaded, hasAnyCloudProvider, hasOthers }: OfferedIntegrations,
): { show: boolean; state: OptionState } {
  const showsCloud = hasAnyCloudProvider && cloud.status !== "hidden";
  if (!isWorkspaceLoaded || !(showsCloud || hasOthers)) return { show: false, state: { status: "hidden" } };
  return { show: true, state: showsCloud ? cloud : { status: "available" } };
}
