import { type ComponentType, useEffect, useEffectEvent, useState } from "react";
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

interface PanelProps {
  /** There is no account. */
  onDisconnected: () => void;
  onCancel: () => void;
  meetingRoomFlyout?: boolean;
}

interface ProviderPanelProps<Provider extends StorageProvider = StorageProvider> {
  damType: Provider;
  /** Back to the list of integrations. */
  onClose: () => void;
  meetingRoomFlyout?: boolean;
  /** Asks for the credentials of a provider that connects by them. */
  ConnectForm: ComponentType<ConnectFormProps>;
}

const ERROR_TOAST_GROUPS: Record<CredentialProvider, string> = {
  iconik: "iconik-auth-error",
  flowpt: "flowpt-auth-error",
};

/** One provider's files, once the presenter's account is connected. */
export function ProviderPanel({ damType, onClose, ...props }: ProviderPanelProps) {
  return isCredentialProvider(damType) ? (
    <CredentialConnectGate damType={damType} onClose={onClose} {...props} />
  ) : (
    <DAMPanel
      damType={damType}
      onDisconnected={onClose}
      onCancel={onClose}
      meetingRoomFlyout={props.meetingRoomFlyout}
    />
  );
}

/** Connects by the provider's own consent page. */
function DAMPanel(props: PanelProps & { damType: StorageProvider }) {
  const { damType, onDisconnected, onCancel, meetingRoomFlyout } = props;
  const auth = useDAMProviderAuth({ damType, onDisconnected });
  const connect = useConsent(damType, auth);
  return (
    <DamProviderView
      damType={damType}
      auth={auth}
      onConnect={() => void connect()}
      onCancel={onCancel}
      meetingRoomFlyout={meetingRoomFlyout}
    />
  );
}

/** Asks for the credentials when there is no account. */
function CredentialConnectGate(props: ProviderPanelProps<CredentialProvider>) {
  const { damType, onClose, meetingRoomFlyout, ConnectForm } = props;
  const [isAsked, setAsked] = useState(false);
  if (isAsked) return <ConnectForm damType={damType} onConnected={() => setAsked(false)} onClose={onClose} />;
  const Panel = CREDENTIAL_PANELS[damType];
  return (
    <Panel onDisconnected={() => setAsked(true)} onCancel={onClose} meetingRoomFlyout={meetingRoomFlyout} />
  );
}

const IconikPanel = (props: PanelProps) => <CredentialPanel damType="iconik" {...props} />;
const FlowPtPanel = (props: PanelProps) => <CredentialPanel damType="flowpt" {...props} />;
const CREDENTIAL_PANELS: Record<CredentialProvider, ComponentType<PanelProps>> = {
  iconik: IconikPanel,
  flowpt: FlowPtPanel,
};

/** Connects by credentials that the presenter pastes. Without an account it shows nothing, and says so. */
function CredentialPanel(props: PanelProps & { damType: CredentialProvider }) {
  const { damType, onDisconnected, onCancel, meetingRoomFlyout } = props;
  const auth = useDAMProviderAuth({
    damType,
    errorToastGroup: ERROR_TOAST_GROUPS[damType],
    disconnectSuccessMessage: `Disconnected from ${CLOUD_PROVIDERS[damType].label}`,
    // Whoever signs out needs no form.
    onDisconnected: onCancel,
    trackConnectSuccess: false,
  });
  // A provider that doesn't answer needs no new credentials.
  const isDisconnected = auth.connection.phase === "disconnected";
  const tellDisconnected = useEffectEvent(onDisconnected);
  useEffect(() => {
    if (isDisconnected) tellDisconnected();
  }, [isDisconnected]);
  if (isDisconnected) return null;
  return (
    <DamProviderView
      damType={damType}
      auth={auth}
      onCancel={onCancel}
      meetingRoomFlyout={meetingRoomFlyout}
    />
  );
}
