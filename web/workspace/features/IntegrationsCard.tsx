import type { ReactNode } from "react";
import type { FeatureDefaults } from "../../api/workspacesApi";
import { isDrmEnforcedDefault } from "../../policy/securityChoice";
import { useSaveFeatureDefaults } from "../../policy/useSaveFeatureDefaults";
import { CLOUD_PROVIDERS } from "../../stores/cloudProviders";
import type { StorageProvider } from "../../stores/vocabulary";
import { ProviderIcon } from "../../ui/ProviderIcon";
import { Toggle } from "../../ui/Toggle";
import { FeatureInfoButton } from "../common/DefaultSelectRow";
import { PortalCard } from "../common/PortalCard";
import { SwitchRow, ThemedLogo } from "../common/SwitchRow";
import { integrationVisibility } from "./featureRules";

interface Integration {
  field: Extract<keyof FeatureDefaults, `${string}Enabled`>;
  label: string;
  description: string;
  category: Parameters<typeof integrationVisibility>[0];
  logo: ReactNode;
}

const STORAGE_DESCRIPTIONS: Record<StorageProvider, string> = {
  box: "Present files directly from your Box account.",
  frameio: "Present media and review assets directly from Frame.io.",
  iconik: "Access and present assets from your Iconik media library.",
  flowpt: "Present media from Flow Production Tracking projects.",
};

const cloudStorage = (provider: StorageProvider): Integration => ({
  field: CLOUD_PROVIDERS[provider].setting,
  label: CLOUD_PROVIDERS[provider].label,
  description: STORAGE_DESCRIPTIONS[provider],
  category: "cloud-storage-mediapackage",
  logo: <ProviderIcon provider={provider} size={36} />,
});

const INTEGRATION_ROWS: readonly Integration[] = [
  ...(Object.keys(STORAGE_DESCRIPTIONS) as StorageProvider[]).map(cloudStorage),
  {
    field: "premiereEnabled",
    label: "Adobe Premiere Pro",
    description: "Present your Premiere Pro timeline directly, without exporting a file.",
    category: "premiere",
    logo: <ThemedLogo file="premiere-pro.svg" />,
  },
  {
    field: "studioEnabled",
    label: "Tessavon Studio",
    description: "Stream from Tessavon Studio to Quorvane.",
    category: "studio",
    logo: <ThemedLogo file="tessavon-icon-logo.svg" />,
  },
];

interface IntegrationsCardProps {
  slug: string;
  defaults: FeatureDefaults;
  canManage: boolean;
}

export function IntegrationsCard(props: IntegrationsCardProps) {
  const { defaults } = props;
  const hidden = INTEGRATION_ROWS.filter(
    ({ category }) => integrationVisibility(category, defaults) === "hidden",
  );
  const protection = isDrmEnforcedDefault(defaults) ? "DRM" : "forensic watermarking";
  return (
    <PortalCard title="Integrations" className="gap-2 pb-2">
      <ul>
        {INTEGRATION_ROWS.filter((row) => !hidden.includes(row)).map((row) => (
          <IntegrationSwitchRow key={row.field} row={row} {...props} />
        ))}
      </ul>
      {hidden.length > 0 && (
        <p className="pb-3 text-body-xs text-ink-muted">
          Hidden while {protection} is enforced: {hidden.map(({ label }) => label).join(", ")}.
        </p>
      )}
    </PortalCard>
  );
}

function IntegrationSwitchRow({
  row,
  slug,
  defaults,
  canManage,
}: IntegrationsCardProps & { row: Integration }) {
  const save = useSaveFeatureDefaults(slug);
  const isUnprotected = integrationVisibility(row.category, defaults) === "unprotected";
  return (
    <SwitchRow
      icon={row.logo}
      label={
        <>
          {row.label}
          <FeatureInfoButton label={row.label} text={row.description} />
        </>
      }
      detail={isUnprotected ? "Not DRM-protected (streams in real time)." : undefined}
    >
      <Toggle
        size="lg"
        ariaLabel={row.label}
        checked={defaults[row.field] !== false}
        disabled={!canManage || save.isPending}
        onChange={(isOn) => save.mutate({ [row.field]: isOn })}
      />
    </SwitchRow>
  );
}
