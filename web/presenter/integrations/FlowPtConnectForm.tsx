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
  const { values, setField, isComplete, isConnecting, submit } = useFlowPtCredentialForm(onConnected);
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
      onSubmit={() => void submit()}
      submitLabel="Connect Flow Production Tracking account"
      isSubmitting={isConnecting}
      submitDisabled={!isComplete}
    >
      <CredentialField
        label="Site URL"
        type="url"
        placeholder={settings.flowPtExampleUrl}
        value={values.siteUrl}
        onChange={(text) => setField("siteUrl", text)}
        disabled={isConnecting}
      />
      <CredentialField
        label="Script name"
        placeholder="Paste your script name here"
        autoComplete="off"
        value={values.scriptName}
        onChange={(text) => setField("scriptName", text)}
        disabled={isConnecting}
      />
      <CredentialField
        label="Application key"
        type="password"
        placeholder="Paste your application key here"
        autoComplete="off"
        value={values.scriptKey}
        onChange={(text) => setField("scriptKey", text)}
        disabled={isConnecting}
      />
    </IntegrationConnectForm>
  );
}
