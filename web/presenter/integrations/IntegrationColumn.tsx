import { ChevronLeft } from "lucide-react";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import type { AppIntegration } from "../../sources/cloud/integrations/useAppIntegrations";
import { APP_INTEGRATIONS_TITLE } from "../../sources/rows/sourceOptions";
import { isStorageProvider } from "../../stores/cloudProviders";
import { integrationPanelAtom, mainWindowCollapsedAtom } from "../../stores/consoleState";
import { useSetAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { Button } from "../../ui/Button";
import { ConsolePanelFrame } from "../ConsolePanelFrame";
import { AppIntegrationsList } from "./AppIntegrationsList";
import { INTEGRATION_PANELS, StoragePanel } from "./integrationPanels";

/** The list of integrations, or one of them, in place of the settings. */
export function IntegrationColumn({ panel }: { panel: AppIntegration | "appintegrations" }) {
  const setRightPanelType = useSetAtom(integrationPanelAtom);
  const setCollapsed = useSetAtom(mainWindowCollapsedAtom);
  const backToList = () => setRightPanelType(IntegrationPanel.AppIntegrations);

  function collapse() {
    mixpanelService.track(MixpanelEvent.DesktopCloseDAMPanel);
    setRightPanelType(IntegrationPanel.Default);
    setCollapsed(true);
  }

  const title =
    panel === IntegrationPanel.AppIntegrations ? (
      <h2 className="text-h3">{APP_INTEGRATIONS_TITLE}</h2>
    ) : (
      <Button variant="ghost" size="sm" className="gap-1 px-2" onClick={backToList}>
        <ChevronLeft size={16} />
        {APP_INTEGRATIONS_TITLE}
      </Button>
    );

  return (
    <ConsolePanelFrame onCollapse={collapse} title={title} showFooter={false}>
      {panel === IntegrationPanel.AppIntegrations ? (
        <AppIntegrationsList />
      ) : (
        <OpenIntegration key={panel} integration={panel} onClose={backToList} />
      )}
    </ConsolePanelFrame>
  );
}

function OpenIntegration(props: { integration: AppIntegration; onClose: () => void }) {
  const { integration, onClose } = props;
  if (isStorageProvider(integration)) return <StoragePanel panel={integration} onClose={onClose} />;
  const Panel = INTEGRATION_PANELS[integration];
  return <Panel onClose={onClose} />;
}
