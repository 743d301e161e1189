import { integrationPanelAtom } from "../../stores/consoleState";
import { shownSourceAtom } from "../../stores/presentation";
import { useAtom, useAtomValue } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { ConsolePanelFrame } from "../ConsolePanelFrame";
import type { SourceSelect } from "../picker/selectCapture";
import { QualitySettingsPanel } from "../quality/QualitySettingsPanel";
import { PresentSourcePanel } from "../sourceList/PresentSourcePanel";

export function DesktopLeftPanel({ onSourceSelect }: { onSourceSelect: SourceSelect }) {
  const [rightPanelType, setRightPanelType] = useAtom(integrationPanelAtom);
  const isPremiere = useAtomValue(shownSourceAtom)?.type === "premiere";
  const hasQuality = rightPanelType === IntegrationPanel.Premiere && isPremiere;

  return (
    <ConsolePanelFrame
      handleClose={hasQuality ? () => setRightPanelType(IntegrationPanel.Default) : undefined}
    >
      {hasQuality ? <QualitySettingsPanel /> : <PresentSourcePanel onSourceSelect={onSourceSelect} />}
    </ConsolePanelFrame>
  );
}
