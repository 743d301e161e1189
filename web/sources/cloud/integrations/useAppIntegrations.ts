import { useCurrentWorkspace } from "../../../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../../../account/workspaceQueries";
import { settings } from "../../../platform/settings";
import { appIntegrationsState, cloudStorageOptionState } from "../../../policy/cloudOption";
import type { OptionState } from "../../../policy/deliveryOptions";
import { drmEnforcedAtom } from "../../../policy/securityState";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { hasAnyCloudProvider, useEnabledDamTypes } from "../../../policy/useEnabledDamTypes";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { useAtomValue } from "../../../stores/sharedStore";
import { IntegrationPanel } from "../../../stores/vocabulary";

/** The panels that the list of integrations leads to. */
export type AppIntegration = Exclude<IntegrationPanel, "default" | "premiere" | "appintegrations">;

interface OfferedIntegrations {
  isWorkspaceLoading: boolean;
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
  const cloud = cloudStorageOptionState(options, mode);
  const isDrmEnforced = useAtomValue(drmEnforcedAtom);
  const isWorkspaceLoaded = workspace !== undefined;

  const providers = STORAGE_PROVIDERS.filter((damType) => enabled.has(damType));
  // The studio streams in real time, which carries no DRM.
  const showTessavonStudio =
    isWorkspaceLoaded && defaults !== undefined && defaults.studioEnabled !== false && !isDrmEnforced;
  const showMiris = settings.sceneServiceUrl !== "" && isWorkspaceLoaded && options.miris.status !== "hidden";
  return {
    isWorkspaceLoading: isLoading,
    offered: [
      ...(showTessavonStudio ? [IntegrationPanel.TessavonStudio] : []),
      ...(cloud.status === "hidden" ? [] : providers),
      ...(showMiris ? [IntegrationPanel.Miris] : []),
    ],
    state: appIntegrationsState(cloud, {
      isWorkspaceLoaded,
      hasAnyCloudProvider: hasAnyCloudProvider(enabled),
      hasOthers: showTessavonStudio || showMiris,
    }),
  };
}
