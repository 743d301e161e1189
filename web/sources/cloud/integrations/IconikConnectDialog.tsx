import { useIconikCredentialForm } from "../connection/useDamCredentialForm";
import type { ConnectFormProps } from "../ProviderPanel";
import { type CredentialField, DamCredentialDialog } from "./DamCredentialDialog";

const STEPS = [
  "Sign in to Iconik as an administrator",
  <>
    Go to <strong>Admin</strong> → <strong>Settings</strong> → <strong>Application Tokens</strong>
  </>,
  <>
    Click <strong>+ New Application</strong>, name it <strong>Quorvane</strong>, and select yourself as user
  </>,
  <>
    Create the token, copy the <strong>app ID</strong> and <strong>token</strong>, and paste below
  </>,
];

const FIELDS: CredentialField<"appId" | "authToken">[] = [
  { name: "appId", label: "App ID", placeholder: "Paste your app ID" },
  { name: "authToken", label: "Auth token", type: "password", placeholder: "Paste your auth token" },
];

export function IconikConnectDialog({ onConnected, onClose }: ConnectFormProps) {
  return (
    <DamCredentialDialog
      damType="iconik"
      form={useIconikCredentialForm(onConnected)}
      title="Connect to Iconik"
      steps={STEPS}
      linkLabel="Open Iconik Application Tokens"
      fields={FIELDS}
      onClose={onClose}
    />
  );
}
