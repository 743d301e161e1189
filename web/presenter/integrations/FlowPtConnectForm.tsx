import { settings } from "../../platform/settings";
import { useFlowPtCredentialForm } from "../../sources/cloud/connection/useDamCredentialForm";
import type { ConnectFormProps } from "../../sources/cloud/ProviderPanel";
import { ProviderIcon } from "../../ui/ProviderIcon";
import {
  ConnectInstructions,
  CredentialField,
  CredentialPageLink,
  IntegrationConnectForm,
} from "./IntegrationConnectForm";

export function FlowPtConnectForm({ onConnected }: ConnectFormProps) {
  const form = useFlowPtCredentialForm(onConnected);
  return (
    <IntegrationConnectForm
      title="Connect to Flow Production Tracking"
      logo={<ProviderIcon provider="flowpt" size={20} />}
      instructions={
        <ConnectInstructions heading="Create integration key">
          Sign into Flow Production Tracking as an administrator and go to{" "}
          <CredentialPageLink damType="flowpt">Add Script</CredentialPageLink> (under Admin → Scripts → Add
          Script).
        </ConnectInstructions>
      }
      onSubmit={() => void form.submit()}
      submitLabel="Connect Flow Production Tracking account"
      isSubmitting={form.isConnecting}
      submitDisabled={!form.isComplete}
    >
      <CredentialField
        form={form}
        name="siteUrl"
        type="url"
        label="Site URL"
        placeholder={settings.flowPtExampleUrl}
      />
      <CredentialField
        form={form}
        name="scriptName"
        label="Script name"
        placeholder="Paste your script name here"
      />
      <CredentialField
        form={form}
        name="scriptKey"
        type="password"
        label="Application key"
        placeholder="Paste your application key here"
      />
    </IntegrationConnectForm>
  );
}
