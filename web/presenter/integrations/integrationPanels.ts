import type { ComponentType } from "react";
import type { AppIntegration } from "../../sources/cloud/integrations/useAppIntegrations";
import type { StorageProvider } from "../../stores/vocabulary";
import { onDemand, PanelWaiting } from "../../ui/onDemand";

interface IntegrationPanelProps {
  /** Back to the list of integrations. */
  onClose: () => void;
}

/** What the integrations beside cloud storage show in the console's right column. Loaded when it is opened. */
export const INTEGRATION_PANELS: Record<
  Exclude<AppIntegration, StorageProvider>,
  ComponentType<IntegrationPanelProps>
> = {
  miris: onDemand<IntegrationPanelProps>(() => import("./MirisIntegrationPanel"), PanelWaiting),
  tessavonstudio: onDemand<IntegrationPanelProps>(() => import("./StudioStreamKeyPanel"), PanelWaiting),
};

export const StoragePanel = onDemand<IntegrationPanelProps & { panel: StorageProvider }>(
  () => import("./StoragePanel"),
  PanelWaiting,
);
