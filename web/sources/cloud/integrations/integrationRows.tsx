import type { ComponentType } from "react";
import { CLOUD_PROVIDERS } from "../../../stores/cloudProviders";
import { useTheme } from "../../../stores/themeState";
import type { StorageProvider } from "../../../stores/vocabulary";
import { ProviderIcon } from "../../../ui/ProviderIcon";
import {
  NOT_CONNECTED_TEXT,
  type ProviderStatus,
  providerStatusSubtitle,
} from "../connection/providerStatus";
import { IntegrationRow } from "./IntegrationRow";
import { MirisRow } from "./MirisRow";
import type { AppIntegration, AppIntegrations } from "./useAppIntegrations";

export interface AppIntegrationRowProps {
  integrations: AppIntegrations;
  onOpen: (isConnected: boolean) => void;
}

export function StudioLogo({ size = 36 }: { size?: number }) {
  const { theme } = useTheme();
  return <img src={`/themed/${theme}/tessavon-icon-logo.svg`} alt="" width={size} height={size} />;
}

function StudioRow({ onOpen }: AppIntegrationRowProps) {
  return (
    <IntegrationRow
      icon={<StudioLogo size={24} />}
      title="Tessavon Studio"
      subtitle={NOT_CONNECTED_TEXT}
      onClick={() => onOpen(false)}
    />
  );
}

interface StorageRowProps {
  damType: StorageProvider;
  status: ProviderStatus;
  /** Told whether the account is connected. One that is still being checked counts as such: its panel checks it, too. */
  onOpen: (isConnected: boolean) => void;
}

export function StorageRow({ damType, status, onOpen }: StorageRowProps) {
  return (
    <IntegrationRow
      icon={<ProviderIcon provider={damType} size={36} />}
      title={CLOUD_PROVIDERS[damType].label}
      subtitle={providerStatusSubtitle(status)}
      onClick={() => onOpen(status.loading || status.authenticated)}
    />
  );
}

/** How the integrations beside cloud storage stand in the list; `useAppIntegrations` says which do. */
export const INTEGRATION_ROWS: Record<
  Exclude<AppIntegration, StorageProvider>,
  ComponentType<AppIntegrationRowProps>
> = { tessavonstudio: StudioRow, miris: MirisRow };
