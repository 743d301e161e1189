import { useMemo } from "react";
import { useEffectiveFeatureDefaults } from "../account/workspaceQueries";
import type { FeatureDefaults } from "../api/workspacesApi";
import { CLOUD_PROVIDERS, isStorageProvider, STORAGE_PROVIDERS } from "../stores/cloudProviders";
import { useAtomValue } from "../stores/sharedStore";
import { DamType } from "../stores/vocabulary";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";

/** Every kind of storage but the providers that the workspace has switched off. */
export function enabledDamTypes(defaults: FeatureDefaults | undefined): ReadonlySet<DamType> {
  return new Set(
    Object.values(DamType).filter(
      (damType) => !isStorageProvider(damType) || defaults?.[CLOUD_PROVIDERS[damType].setting] !== false,
    ),
  );
}

export const hasAnyCloudProvider = (enabled: ReadonlySet<DamType>): boolean =>
  STORAGE_PROVIDERS.some((provider) => enabled.has(provider));

export function useEnabledDamTypes(loadsDefaults = true): ReadonlySet<DamType> {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const { data } = useEffectiveFeatureDefaults(loadsDefaults ? slug : null);
  return useMemo(() => enabledDamTypes(data), [data]);
}
