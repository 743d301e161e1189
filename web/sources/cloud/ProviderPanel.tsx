import type { ComponentType } from "react";
import { CLOUD_PROVIDERS, type CredentialProvider, isCredentialProvider } from "../../stores/cloudProviders";
import type { StorageProvider } from "../../stores/vocabulary";
import { useConsent } from "./connection/useConsent";
import { useDAMProviderAuth } from "./connection/useDAMProviderAuth";
import { DamProviderView } from "./DamProviderView";

export interface ConnectFormProps {
  damType: CredentialProvider;
  onConnected: () => void;
  onClose: () => void;
}

interface ProviderPanelProps<Provider extends StorageProvider = StorageProvider> {
  damType: Provider;
  /** Back to the list of integrations. */
  onClose: () => void;
  meetingRoomFlyout?: boolean;
  /** Asks for the credentials of a provider that connects by them. */
  ConnectForm: ComponentType<ConnectFormProps>;
}

/** One provider's files, once the presenter's account is connected. */
export function ProviderPanel({ damType, ...props }: ProviderPanelProps) {
  return isCredentialProvider(damType) ? (
    <CredentialConnectGate damType={damType} {...props} />
  ) : (
    <DAMPanel damType={damType} {...props} />
  );
}

/** Connects by the provider's own consent page. */
function DAMPanel({ damType, onClose, meetingRoomFlyout }: Omit<ProviderPanelProps, "ConnectForm">) {
  const auth = useDAMProviderAuth(damType, { onDisconnected: onClose });
  const connect = useConsent(damType, auth);
  return (
    <DamProviderView
      damType={damType}
      auth={auth}
      onConnect={() => void connect()}
      onCancel={onClose}
      meetingRoomFlyout={meetingRoomFlyout}
    />
  );
}

/** Connects by credentials that the presenter pastes. */
function CredentialConnectGate(props: ProviderPanelProps<CredentialProvider>) {
  const { damType, onClose, meetingRoomFlyout, ConnectForm } = props;
  const auth = useDAMProviderAuth(damType, {
    errorToastGroup: `${damType}-auth-error`,
    disconnectSuccessMessage: `Disconnected from ${CLOUD_PROVIDERS[damType].label}`,
    onDisconnected: onClose,
    trackConnectSuccess: false,
  });
  // A provider that doesn't answer needs no new credentials.
  if (auth.connection.phase === "disconnected") {
    return <ConnectForm damType={damType} onConnected={() => void auth.check()} onClose={onClose} />;
  }
  return (
    <DamProviderView damType={damType} auth={auth} onCancel={onClose} meetingRoomFlyout={meetingRoomFlyout} />
  );
}
