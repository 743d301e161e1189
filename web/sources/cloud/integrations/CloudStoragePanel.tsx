import { ChevronLeft, PanelRightClose } from "lucide-react";
import { useState } from "react";
import { Button } from "../../../ui/Button";
import { IconButton } from "../../../ui/IconButton";
import { refreshProviderStatuses } from "../connection/providerStatus";
import { AppIntegrationRows } from "./AppIntegrationRows";
import { MEETING_INTEGRATIONS } from "./meetingIntegrations";
import type { AppIntegration } from "./useAppIntegrations";

type Opened = { integration: AppIntegration; as: "View" | "Dialog" } | null;

/** The integrations in a meeting, beside the Present panel. `onClose` closes the whole side panel. */
export function CloudStoragePanel({ onClose }: { onClose: () => void }) {
  const [opened, setOpened] = useState<Opened>(null);
  const shown = opened && MEETING_INTEGRATIONS[opened.integration];
  const View = opened?.as === "View" ? shown?.View : undefined;
  const Dialog = opened?.as === "Dialog" ? shown?.Dialog : undefined;

  function open(integration: AppIntegration, isConnected: boolean) {
    const chosen = MEETING_INTEGRATIONS[integration];
    const opensView = chosen?.View && (isConnected || !chosen.Dialog);
    setOpened({ integration, as: opensView ? "View" : "Dialog" });
  }
  function backToList() {
    setOpened(null);
    void refreshProviderStatuses();
  }

  if (View) {
    return (
      <section aria-label="App integrations" className="flex h-full min-h-0 flex-col gap-1">
        <Button
          variant="ghost"
          size="sm"
          aria-label="Back to cloud providers"
          className="-ml-2 shrink-0 gap-1 self-start px-2"
          onClick={backToList}
        >
          <ChevronLeft size={16} />
          App integrations
        </Button>
        <View onClose={backToList} />
      </section>
    );
  }
  return (
    <section aria-label="App integrations" className="flex h-full min-h-0 flex-col gap-1 overflow-y-auto">
      <header className="-ml-2 flex h-8 shrink-0 items-center gap-1">
        <IconButton label="Collapse cloud storage panel" onClick={onClose}>
          <PanelRightClose size={16} />
        </IconButton>
        <h2 className="text-h3">App integrations</h2>
      </header>
      <AppIntegrationRows onOpen={open} />
      {Dialog && opened && (
        <Dialog
          onClose={() => setOpened(null)}
          onConnected={() => open(opened.integration, true)}
          onPresented={onClose}
        />
      )}
    </section>
  );
}
