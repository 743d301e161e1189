import { useCurrentWorkspace } from "../../../account/useCurrentWorkspace";
import { useEffectiveFeatureDefaults } from "../../../account/workspaceQueries";
import { settings } from "../../../platform/settings";
import { appIntegrationsState, cloudStorageOptionState } from "../../../policy/cloudOption";
import { drmEnforcedAtom } from "../../../policy/securityState";
import { useFileBufferMode } from "../../../policy/useBufferModes";
import { hasAnyCloudProvider, useEnabledDamTypes } from "../../../policy/useEnabledDamTypes";
import { useSourceAvailability } from "../../../policy/useSourceAvailability";
import { STORAGE_PROVIDERS } from "../../../stores/cloudProviders";
import { useAtomValue } from "../../../stores/sharedStore";
import { IntegrationPanel, type StorageProvider } from "../../../stores/vocabulary";
import { useMirisConnection } from "../connection/mirisConnection";
import {
  type ProviderStatus,
  providerStatusSubtitle,
  useProviderStatuses,
} from "../connection/providerStatus";

/** The panels that the list of integrations leads to. */
export type AppIntegration = Exclude<IntegrationPanel, "default" | "premiere" | "appintegrations">;

/** The integrations that may be presented from in this workspace, and the state of the entry that leads to them. */
export function useOfferedIntegrations() {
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
    ...{ showTessavonStudio, providers, showMiris },
    /** In the order in which they are listed. */
    offered: [
      ...(showTessavonStudio ? [IntegrationPanel.TessavonStudio] : []),
      ...(cloud.status === "hidden" ? [] : providers),
      ...(showMiris ? [IntegrationPanel.Miris] : []),
    ] as AppIntegration[],
    ...appIntegrationsState(cloud, {
      isWorkspaceLoaded,
      hasAnyCloudProvider: hasAnyCloudProvider(enabled),
      hasOthers: showTessavonStudio || showMiris,
    }),
  };
}

const UNKNOWN: ProviderStatus = { loading: true, authenticated: false };

/** For the list of them, which also says whether their accounts are connected. */
export function useAppIntegrations() {
  const offered = useOfferedIntegrations();
  const { statuses, refresh: refreshStatuses } = useProviderStatuses(offered.providers);
  const { miris: option } = useSourceAvailability();
  const connection = useMirisConnection(offered.showMiris);
  return {
    ...offered,
    refreshStatuses,
    statusOf: (damType: StorageProvider) => statuses.get(damType) ?? UNKNOWN,
    mirisDisabled: option.status === "disabled",
    mirisLoading: connection.loading,
    mirisSubtitle: option.status === "disabled" ? option.reason : providerStatusSubtitle(connection),
  };
}

export type AppIntegrations = ReturnType<typeof useAppIntegrations>;
