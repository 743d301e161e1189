import { integrationPanelAtom } from "../../stores/consoleState";
import { useAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { streaming } from "../../streaming/streaming";
import { selectPremiere } from "../picker/selectCapture";
import { QualitySettingsPanel } from "../quality/QualitySettingsPanel";
import { ConsolePanelFrame } from "./ConsolePanelFrame";
import { PresentSourcePanel } from "./PresentSourcePanel";
import { StreamFooter } from "./StreamFooter";

export function DesktopLeftPanel({ onPickWindow }: { onPickWindow: () => void }) {
  const [panel, setPanel] = useAtom(integrationPanelAtom);

  async function pickPremiere() {
    if (await selectPremiere()) setPanel(IntegrationPanel.Premiere);
  }

  return (
    <>
      <div className="-mx-4 min-h-0 flex-1 overflow-y-auto px-4 [scrollbar-width:none]">
        {panel === IntegrationPanel.Premiere ? (
          <ConsolePanelFrame onBack={() => setPanel(IntegrationPanel.Default)}>
            <QualitySettingsPanel />
          </ConsolePanelFrame>
        ) : (
          <PresentSourcePanel
            onPickWindow={onPickWindow}
            onPickPremiere={() => void pickPremiere()}
            onClearSource={() => void streaming.clearSource()}
          />
        )}
      </div>
      <div className="pt-3">
        <StreamFooter />
      </div>
    </>
  );
}
