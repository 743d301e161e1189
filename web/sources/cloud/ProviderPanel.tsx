import type { ComponentType } from "react";
import { useConsent } from "./connection/useConsent";
import { useDAMProviderAuth } from "./connection/useDAMProviderAuth";
import { DamProviderView } from "./DamProviderView";
import { PROVIDER_LABELS } from "./providers";

interface ProviderPanelProps {
  /** Back to the list of integrations. */
  onClose: () => void;
  isInMeeting?: boolean;
}

/** Frame.io and Box, which connect by their own consent pages. */
export function DAMPanel({ damType, ...props }: ProviderPanelProps & { damType: "frameio" | "box" }) {
  const auth = useDAMProviderAuth(damType, { onDisconnected: props.onClose });
  const connect = useConsent(damType, auth);
  return (
    <DamProviderView
      damType={damType}
      auth={auth}
      onConnect={() => void connect()}
      onCancel={props.onClose}
      isInMeeting={props.isInMeeting}
    />
  );
}

export interface ConnectFormProps {
  onConnected: () => void;
  onClose: () => void;
}

interface CredentialConnectGateProps extends ProviderPanelProps {
  damType: "iconik" | "flowpt";
  /** Asks for the credentials while the account is not connected. */
  ConnectForm: ComponentType<ConnectFormProps>;
}

/** Iconik and Flow Production Tracking, which connect by credentials that the presenter pastes. */
export function CredentialConnectGate({
  damType,
  onClose,
  isInMeeting,
  ConnectForm,
}: CredentialConnectGateProps) {
  const auth = useDAMProviderAuth(damType, {
    toastGroup: `${damType}-auth-error`,
    disconnectedText: `Disconnected from ${PROVIDER_LABELS[damType]}`,
    onDisconnected: onClose,
    tracksSuccess: false,
  });
  const { phase } = auth.connection;
  if (phase === "disconnected" || phase === "blocked") {
    return <ConnectForm onConnected={() => void auth.check()} onClose={onClose} />;
  }
  return <DamProviderView damType={damType} auth={auth} onCancel={onClose} isInMeeting={isInMeeting} />;
}
