import { useCurrentWorkspace } from "../../../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../../../account/workspaceQueries";
import { settings } from "../../../platform/settings";
import { FileBufferMode } from "../../../policy/bufferModes";
import type { OptionState } from "../../../policy/deliveryOptions";
import { drmEnforcedAtom } from "../../../policy/securityState";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { useEnabledDamTypes } from "../../../policy/useEnabledDamTypes";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { useAtomValue } from "../../../stores/sharedStore";
import { IntegrationPanel } from "../../../stores/vocabulary";

/** The panels that the list of integrations leads to. */
export type AppIntegration = Exclude<IntegrationPanel, "default" | "premiere" | "appintegrations">;

interface OfferedIntegrations {
  isLoading: boolean;
  /** In the order in which they are listed. */
  offered: AppIntegration[];
  /** Of the entry that leads to the list. */
  state: OptionState;
}

/** The integrations that may be presented from in this workspace. */
export function useAppIntegrations(): OfferedIntegrations {
  const { slug, workspace, isLoading } = useCurrentWorkspace();
  const { data: defaults } = useEffectiveFeatureDefaults(slug);
  const enabled = useEnabledDamTypes();
  const { mode } = useFileBufferMode();
  const options = useSourceAvailability();
  const cloud =
    options[mode === FileBufferMode.MEDIAPACKAGE ? "cloud-storage-mediapackage" : "cloud-storage-s3"];
  const isDrmEnforced = useAtomValue(drmEnforcedAtom);
  const isWorkspaceLoaded = workspace !== undefined;

  const providers =
    cloud.status === "hidden" ? [] : STORAGE_PROVIDERS.filter((damType) => enabled.has(damType));
  // The studio streams in real time, which carries no DRM.
  const hasStudio =
    isWorkspaceLoaded && defaults !== undefined && defaults.studioEnabled !== false && !isDrmEnforced;
  const hasMiris = settings.sceneServiceUrl !== "" && isWorkspaceLoaded && options.miris.status !== "hidden";
  const offered = [
    ...(hasStudio ? [IntegrationPanel.TessavonStudio] : []),
    ...providers,
    ...(hasMiris ? [IntegrationPanel.Miris] : []),
  ];
  const openState: OptionState = providers.length > 0 ? cloud : { status: "available" };
  return {
    isLoading,
    offered,
    state: isWorkspaceLoaded && offered.length > 0 ? openState : { status: "hidden" },
  };
}
