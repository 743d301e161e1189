import { FileBufferMode } from "./bufferModes";
import type { DeliveryOptionStates, OptionState } from "./deliveryOptions";

/** Whether a file of a cloud storage service can be presented. */
export const cloudStorageOptionState = (
  states: DeliveryOptionStates,
  bufferMode: FileBufferMode,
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
): OptionState {
  const showsCloud = hasAnyCloudProvider && cloud.status !== "hidden";
  if (!isWorkspaceLoaded || !(showsCloud || hasOthers)) return { status: "hidden" };
  return showsCloud ? cloud : { status: "available" };
}
