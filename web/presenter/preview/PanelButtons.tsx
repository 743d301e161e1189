import { Gauge } from "lucide-react";
import { SecurityButton } from "../../sources/controls/SecurityButton";
import {
  integrationPanelAtom,
  mainWindowCollapsedAtom,
  smoothStreamingPanelAtom,
} from "../../stores/consoleState";
import { useAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { IconButton } from "../../ui/IconButton";

/** Opens the two panels of settings on the console's right-hand side. */
export function PanelButtons({ isSmoothStreamingDisabled }: { isSmoothStreamingDisabled: boolean }) {
  const [isCollapsed, setCollapsed] = useAtom(mainWindowCollapsedAtom);
  const [integration, setIntegration] = useAtom(integrationPanelAtom);
  const [isSmoothStreaming, setSmoothStreaming] = useAtom(smoothStreamingPanelAtom);
  const isShown = !isCollapsed && integration === IntegrationPanel.Default;
  const isSecurity = isShown && !isSmoothStreaming;

  function show(smoothStreaming: boolean): void {
    setSmoothStreaming(smoothStreaming);
    setIntegration(IntegrationPanel.Default);
    setCollapsed(false);
  }

  return (
    <>
      <SecurityButton isOpen={isSecurity} onClick={() => (isSecurity ? setCollapsed(true) : show(false))} />
      <IconButton
        label="Smooth streaming settings"
        pressed={isShown && isSmoothStreaming}
        disabled={isSmoothStreamingDisabled}
        onClick={() => show(true)}
      >
        <Gauge size={16} />
      </IconButton>
    </>
  );
}
