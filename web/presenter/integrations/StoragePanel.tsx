import { ProviderPanel } from "../../sources/cloud/ProviderPanel";
import type { StorageProvider } from "../../stores/vocabulary";
import { CredentialConnectForm } from "./CredentialConnectForm";

/** A cloud storage service in the console's right column. `onClose` leads back to the list of integrations. */
export default function StoragePanel(props: { panel: StorageProvider; onClose: () => void }) {
  return <ProviderPanel damType={props.panel} onClose={props.onClose} ConnectForm={CredentialConnectForm} />;
}
