import { useMemo } from "react";
import { useEffectiveFeatureDefaults } from "../account/workspaceQueries";
import type { FeatureDefaults } from "../api/workspacesApi";
import { useAtomValue } from "../stores/sharedStore";
import { DamType } from "../stores/vocabulary";
import { currentWorkspaceSlugAtom } from "../stores/workspaceState";

const PROVIDER_ENABLED_KEYS: Partial<Record<DamType, keyof FeatureDefaults>> = {
  box: "boxEnabled",
  frameio: "frameioEnabled",
  iconik: "iconikEnabled",
  flowpt: "flowptEnabled",
};

/** Every kind of storage but the providers that the workspace has switched off. */
export function enabledDamTypes(defaults: FeatureDefaults | undefined): ReadonlySet<DamType> {
  return new Set(
    Object.values(DamType).filter((damType) => {
      const key = PROVIDER_ENABLED_KEYS[damType];
      return !key || defaults?.[key] !== false;
    }),
  );
}

export function useEnabledDamTypes(loadsDefaults = true): ReadonlySet<DamType> {
  const slug = useAtomValue(currentWorkspaceSlugAtom);
  const { data } = useEffectiveFeatureDefaults(loadsDefaults ? slug : null);
  return useMemo(() => enabledDamTypes(data), [data]);
}
