import { settings } from "../../../platform/settings";
import { useFlowPtCredentialForm } from "../connection/useDamCredentialForm";
import type { ConnectFormProps } from "../ProviderPanel";
import { type CredentialField, DamCredentialDialog } from "./DamCredentialDialog";

const STEPS = [
  "Sign in to Flow Production Tracking as an administrator",
  <>
    Go to <strong>Admin</strong> → <strong>Scripts</strong> → <strong>Add Script</strong>
  </>,
  <>
    Copy the <strong>Script Name</strong> and <strong>Application Key</strong>, and paste below
  </>,
];

const FIELDS: CredentialField<"siteUrl" | "scriptName" | "scriptKey">[] = [
  { name: "siteUrl", label: "Site URL", type: "url", placeholder: settings.flowPtExampleUrl },
  { name: "scriptName", label: "Script Name", placeholder: "Paste your script name" },
  {
    name: "scriptKey",
    label: "Application Key",
    type: "password",
    placeholder: "Paste your application key",
  },
];

export function FlowPtConnectDialog({ onConnected, onClose }: ConnectFormProps) {
  return (
    <DamCredentialDialog
      damType="flowpt"
      form={useFlowPtCredentialForm(onConnected)}
      title="Connect to Flow Production Tracking"
      steps={STEPS}
      linkLabel="Open Flow Production Tracking"
      fields={FIELDS}
      onClose={onClose}
    />
  );
}
