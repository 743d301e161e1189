import { type ComponentType, lazy } from "react";
import type { AppIntegration } from "../../sources/cloud/integrations/useAppIntegrations";

export interface IntegrationPanelProps {
  panel: AppIntegration;
  /** Back to the list of integrations. */
  onClose: () => void;
}

const StoragePanel = lazy(() => import("./StoragePanel"));

/** What each integration shows in the console's right column. Loaded when it is opened. */
export const INTEGRATION_PANELS: Partial<Record<AppIntegration, ComponentType<IntegrationPanelProps>>> = {
  miris: lazy(() => import("./MirisIntegrationPanel")),
  tessavonstudio: lazy(() => import("./StudioStreamKeyPanel")),
  frameio: StoragePanel,
  box: StoragePanel,
  iconik: StoragePanel,
  flowpt: StoragePanel,
};
