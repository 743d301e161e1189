import { isStorageProvider } from "../../../stores/cloudProviders";
import { Spinner } from "../../../ui/Spinner";
import { INTEGRATION_ROWS, StorageRow } from "./integrationRows";
import { type AppIntegration, useAppIntegrations } from "./useAppIntegrations";

interface AppIntegrationRowsProps {
  onOpen: (integration: AppIntegration, isConnected: boolean) => void;
}

/** The list of integrations, as the console and the meeting show it. */
export function AppIntegrationRows({ onOpen }: AppIntegrationRowsProps) {
  const integrations = useAppIntegrations();
  const { isWorkspaceLoading, offered, statusOf } = integrations;
  if (isWorkspaceLoading) return <Spinner size={24} className="mx-auto my-6 text-ink-muted" />;
  if (offered.length === 0) {
    return <p className="py-2 text-body-sm text-ink-muted">No integrations available.</p>;
  }
  return (
    <div className="-mx-1.5">
      {offered.map((integration) => {
        const open = (isConnected: boolean) => onOpen(integration, isConnected);
        if (isStorageProvider(integration)) {
          return (
            <StorageRow
              key={integration}
              damType={integration}
              status={statusOf(integration)}
              onOpen={open}
            />
          );
        }
        const Row = INTEGRATION_ROWS[integration];
        return <Row key={integration} integrations={integrations} onOpen={open} />;
      })}
    </div>
  );
}
