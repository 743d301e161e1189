import { PanelRightClose } from "lucide-react";
import { APP_INTEGRATIONS_TITLE } from "../../sources/rows/sourceOptions";
import { SecurityPanel } from "../../sources/security/SecurityPanel";
import {
  integrationPanelAtom,
  mainWindowCollapsedAtom,
  smoothStreamingPanelAtom,
} from "../../stores/consoleState";
import { isPresentingAtom } from "../../stores/presentation";
import { useAtomValue, useSetAtom } from "../../stores/sharedStore";
import { IntegrationPanel } from "../../stores/vocabulary";
import { Button } from "../../ui/Button";
import { useFallbackFocus } from "../../ui/useFallbackFocus";
import { IntegrationColumn } from "../integrations/IntegrationColumn";
import { SmoothStreamingPanel } from "../quality/SmoothStreamingPanel";

export function DesktopRightPanel() {
  const rightPanelType = useAtomValue(integrationPanelAtom);
  const isSettings =
    rightPanelType === IntegrationPanel.Default || rightPanelType === IntegrationPanel.Premiere;
  const column = useFallbackFocus<HTMLElement>(isSettings || rightPanelType);
  return (
    <aside
      ref={column}
      tabIndex={-1}
      aria-label={isSettings ? "Settings" : APP_INTEGRATIONS_TITLE}
      className="flex min-w-0 flex-1 flex-col overflow-y-auto border-l border-line bg-panel px-6 pt-2 pb-4 -outline-offset-2"
    >
      {isSettings ? <SettingsColumn /> : <IntegrationColumn panel={rightPanelType} />}
    </aside>
  );
}

function SettingsColumn() {
  const setCollapsed = useSetAtom(mainWindowCollapsedAtom);
  const isSmoothStreaming = useAtomValue(smoothStreamingPanelAtom);
  const isPresenting = useAtomValue(isPresentingAtom);
  return (
    <>
      <Button
        variant="ghost"
        size="sm"
        className="-ml-2 self-start px-2 font-normal text-ink-muted hover:text-ink"
        onClick={() => setCollapsed(true)}
      >
        <PanelRightClose size={16} />
        Collapse settings
      </Button>
      {/* As wide as its column in the usual window: a switch far from its name is hard to follow. */}
      {isSmoothStreaming ? (
        <SmoothStreamingPanel className="max-w-78" />
      ) : (
        <SecurityPanel variant="desktop" className="max-w-78" showNextPresentationNote={isPresenting} />
      )}
    </>
  );
}
