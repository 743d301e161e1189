import { integrationPanelAtom } from "../../stores/consoleState";
import { presentedSourceAtom, shownSourceAtom } from "../../stores/presentation";
import { selectedSourceAtom } from "../../stores/selectedSource";
import { sharedStore, useAtom, useAtomValue } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { selectPremiere } from "../picker/selectCapture";
import { QualitySettingsPanel } from "../quality/QualitySettingsPanel";
import { PresentSourcePanel } from "../sourceList/PresentSourcePanel";
import { ConsolePanelFrame } from "./ConsolePanelFrame";
import { StreamFooter } from "./StreamFooter";

export function DesktopLeftPanel({ onPickWindow }: { onPickWindow: () => void }) {
  const [rightPanelType, setRightPanelType] = useAtom(integrationPanelAtom);
  const isPremiere = useAtomValue(shownSourceAtom)?.type === "premiere";

  async function pickPremiere() {
    if (await selectPremiere()) setRightPanelType(IntegrationPanel.Premiere);
  }

  function openPremiere() {
    const onAir = [sharedStore.get(presentedSourceAtom), sharedStore.get(selectedSourceAtom)];
    // Selected anew, it would be interrupted for viewers.
    if (onAir.every((source) => source?.type === "premiere")) setRightPanelType(IntegrationPanel.Premiere);
    else void pickPremiere();
  }

  return (
    <>
      {/* Its fading edges show that there is more; a scroll bar would take the rows' width. */}
      <div className="-mx-4 min-h-0 flex-1 overflow-y-auto px-4 pb-3 [scrollbar-width:none] [mask-image:linear-gradient(transparent,#000_6px,#000_calc(100%-12px),transparent)]">
        {rightPanelType === IntegrationPanel.Premiere && isPremiere ? (
          <ConsolePanelFrame onBack={() => setRightPanelType(IntegrationPanel.Default)}>
            <QualitySettingsPanel />
          </ConsolePanelFrame>
        ) : (
          <PresentSourcePanel onPickWindow={onPickWindow} onPickPremiere={openPremiere} />
        )}
      </div>
      <StreamFooter />
    </>
  );
}
