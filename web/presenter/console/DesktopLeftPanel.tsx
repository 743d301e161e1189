import { integrationPanelAtom } from "../../stores/consoleState";
import { shownSourceAtom } from "../../stores/presentation";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import type { SourceSelect } from "../picker/selectCapture";
import { QualitySettingsPanel } from "../quality/QualitySettingsPanel";
import { PresentSourcePanel } from "../sourceList/PresentSourcePanel";
import { ConsolePanelFrame } from "./ConsolePanelFrame";
import { StreamFooter } from "./StreamFooter";

export function DesktopLeftPanel({ onSourceSelect }: { onSourceSelect: SourceSelect }) {
  const [rightPanelType, setRightPanelType] = useAtom(integrationPanelAtom);
  const isPremiere = useAtomValue(shownSourceAtom)?.type === "premiere";

  return (
    <>
      {/* Its fading edges show that there is more; a scroll bar would take the rows' width. */}
      <div className="-mx-4 min-h-0 flex-1 overflow-y-auto px-4 pb-3 [scrollbar-width:none] [mask-image:linear-gradient(transparent,#000_6px,#000_calc(100%-12px),transparent)]">
        {rightPanelType === IntegrationPanel.Premiere && isPremiere ? (
          <ConsolePanelFrame onBack={() => setRightPanelType(IntegrationPanel.Default)}>
            <QualitySettingsPanel />
          </ConsolePanelFrame>
        ) : (
          <PresentSourcePanel onSourceSelect={onSourceSelect} />
        )}
      </div>
      <StreamFooter />
    </>
  );
}
