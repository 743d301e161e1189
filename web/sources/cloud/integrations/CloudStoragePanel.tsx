import { ChevronLeft, PanelRightClose } from "lucide-react";
import { type ComponentType, useState } from "react";
import {
  type CredentialProvider,
  isCredentialProvider,
  isStorageProvider,
} from "../../../stores/cloudProviders";
import type { StorageProvider } from "../../../stores/vocabulary";
import { Button } from "../../../ui/Button";
import { IconButton } from "../../../ui/IconButton";
import { useFallbackFocus } from "../../../ui/useFallbackFocus";
import { APP_INTEGRATIONS_TITLE } from "../../rows/sourceOptions";
import { refreshProviderStatuses } from "../connection/providerStatus";
import { ProviderPanel } from "../ProviderPanel";
import { AppIntegrationRows } from "./AppIntegrationRows";
import { ConnectDialog } from "./DamCredentialDialog";
import { type IntegrationDialogProps, MirisDialog } from "./MirisDialog";
import { StudioStreamKeyDialog } from "./StudioStreamKeyDialog";
import type { AppIntegration } from "./useAppIntegrations";

/** What the integrations beside cloud storage open over the list. */
const DIALOGS: Record<Exclude<AppIntegration, StorageProvider>, ComponentType<IntegrationDialogProps>> = {
  tessavonstudio: StudioStreamKeyDialog,
  miris: MirisDialog,
};

type Opened =
  | { as: "files"; damType: StorageProvider }
  | { as: "credentials"; damType: CredentialProvider }
  | { as: "dialog"; integration: keyof typeof DIALOGS };

/** The integrations in a meeting, beside the Present panel. `onClose` closes the whole side panel. */
export function CloudStoragePanel({ onClose }: { onClose: () => void }) {
  const [opened, setOpened] = useState<Opened | null>(null);
  const panel = useFallbackFocus<HTMLElement>(opened?.as === "files");
  const close = () => setOpened(null);
  const Dialog = opened?.as === "dialog" ? DIALOGS[opened.integration] : null;

  function open(integration: AppIntegration, isConnected: boolean) {
    if (!isStorageProvider(integration)) setOpened({ as: "dialog", integration });
    else if (isConnected || !isCredentialProvider(integration)) {
      setOpened({ as: "files", damType: integration });
    } else setOpened({ as: "credentials", damType: integration });
  }
  function backToList() {
    close();
    void refreshProviderStatuses();
  }

  if (opened?.as === "files") {
    return (
      <section
        ref={panel}
        tabIndex={-1}
        aria-label={APP_INTEGRATIONS_TITLE}
        className="flex h-full min-h-0 flex-col gap-1"
      >
        <Button
          variant="ghost"
          size="sm"
          aria-label="Back to cloud providers"
          className="-ml-2 shrink-0 gap-1 self-start px-2"
          onClick={backToList}
        >
          <ChevronLeft size={16} />
          {APP_INTEGRATIONS_TITLE}
        </Button>
        <ProviderPanel
          damType={opened.damType}
          onClose={backToList}
          meetingRoomFlyout
          ConnectForm={ConnectDialog}
        />
      </section>
    );
  }
  return (
    <section ref={panel} tabIndex={-1} aria-label={APP_INTEGRATIONS_TITLE} className="flex flex-col gap-1">
      <header className="-ml-2 flex h-8 shrink-0 items-center gap-1">
        <IconButton label="Collapse cloud storage panel" onClick={onClose}>
          <PanelRightClose size={16} />
        </IconButton>
        <h2 className="text-h3">{APP_INTEGRATIONS_TITLE}</h2>
      </header>
      <AppIntegrationRows onOpen={open} />
      {Dialog && <Dialog open onOpenChange={(isOpen) => isOpen || close()} onPresented={onClose} />}
      {opened?.as === "credentials" && (
        <ConnectDialog
          damType={opened.damType}
          onClose={close}
          onConnected={() => open(opened.damType, true)}
        />
      )}
    </section>
  );
}
