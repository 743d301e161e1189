import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { AppIntegrationRows } from "../../sources/cloud/integrations/AppIntegrationRows";
import { integrationPanelAtom } from "../../stores/consoleState";
import { useSetAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";

export function AppIntegrationsList() {
  const setRightPanelType = useSetAtom(integrationPanelAtom);
  return (
    <AppIntegrationRows
      onOpen={(integration) => {
        mixpanelService.track(
          integration === IntegrationPanel.TessavonStudio
            ? MixpanelEvent.DesktopClickTessavonStudio
            : MixpanelEvent.DesktopOpenDAMPanel,
        );
        setRightPanelType(integration);
      }}
    />
  );
}
