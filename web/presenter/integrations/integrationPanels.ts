import type { ComponentType } from "react";
import type { AppIntegration } from "../../sources/cloud/integrations/useAppIntegrations";
import { onDemand, PanelWaiting } from "../../ui/onDemand";

export interface IntegrationPanelProps {
  panel: AppIntegration;
  /** Back to the list of integrations. */
  onClose: () => void;
}

const StoragePanel = onDemand<IntegrationPanelProps>(() => import("./StoragePanel"), PanelWaiting);

/** What each integration shows in the console's right column. Loaded when it is opened. */
export const INTEGRATION_PANELS: Partial<Record<AppIntegration, ComponentType<IntegrationPanelProps>>> = {
  miris: onDemand<IntegrationPanelProps>(() => import("./MirisIntegrationPanel"), PanelWaiting),
  tessavonstudio: onDemand<IntegrationPanelProps>(() => import("./StudioStreamKeyPanel"), PanelWaiting),
  frameio: StoragePanel,
  box: StoragePanel,
  iconik: StoragePanel,
  flowpt: StoragePanel,
};
