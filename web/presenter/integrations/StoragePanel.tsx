import { CredentialConnectGate, DAMPanel } from "../../sources/cloud/ProviderPanel";
import { FlowPtConnectForm } from "./FlowPtConnectForm";
import { IconikConnectForm } from "./IconikConnectForm";
import type { IntegrationPanelProps } from "./integrationPanels";

/** A cloud storage service in the console's right column. */
export default function StoragePanel({ panel, onClose }: IntegrationPanelProps) {
  switch (panel) {
    case "frameio":
    case "box":
      return <DAMPanel damType={panel} onClose={onClose} />;
    case "iconik":
      return <CredentialConnectGate damType={panel} onClose={onClose} ConnectForm={IconikConnectForm} />;
    case "flowpt":
      return <CredentialConnectGate damType={panel} onClose={onClose} ConnectForm={FlowPtConnectForm} />;
    default:
      return null;
  }
}
