import type { ComponentType } from "react";
import { type ConnectFormProps, ProviderPanel } from "../../sources/cloud/ProviderPanel";
import type { CredentialProvider } from "../../stores/cloudProviders";
import type { StorageProvider } from "../../stores/vocabulary";
import { FlowPtConnectForm, IconikConnectForm } from "./CredentialConnectForm";

const CONNECT_FORMS: Record<CredentialProvider, ComponentType<Pick<ConnectFormProps, "onConnected">>> = {
  iconik: IconikConnectForm,
  flowpt: FlowPtConnectForm,
};

function ConnectForm({ damType, onConnected }: ConnectFormProps) {
  const Form = CONNECT_FORMS[damType];
  return <Form onConnected={onConnected} />;
}

/** A cloud storage service in the console's right column. `onClose` leads back to the list of integrations. */
export default function StoragePanel(props: { panel: StorageProvider; onClose: () => void }) {
  return <ProviderPanel damType={props.panel} onClose={props.onClose} ConnectForm={ConnectForm} />;
}
