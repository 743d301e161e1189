import { useIconikCredentialForm } from "../../sources/cloud/connection/useDamCredentialForm";
import type { ConnectFormProps } from "../../sources/cloud/ProviderPanel";
import { ProviderIcon } from "../../ui/ProviderIcon";
import {
  ConnectInstructions,
  CredentialField,
  CredentialPageLink,
  IntegrationConnectForm,
} from "./IntegrationConnectForm";

export function IconikConnectForm({ onConnected }: ConnectFormProps) {
  const { values, setField, isComplete, isConnecting, submit } = useIconikCredentialForm(onConnected);
  return (
    <IntegrationConnectForm
      title="Connect to Iconik"
      logo={<ProviderIcon provider="iconik" size={20} />}
      instructions={
        <ConnectInstructions
          heading="Create new application"
          note="Create the token and paste the info below"
        >
          Sign into Iconik as an administrator and create a{" "}
          <CredentialPageLink damType="iconik">New Application</CredentialPageLink> (under Admin → Settings →
          Application Tokens).
        </ConnectInstructions>
      }
      onSubmit={() => void submit()}
      submitLabel="Connect Iconik account"
      isSubmitting={isConnecting}
      submitDisabled={!isComplete}
    >
      <CredentialField
        label="Paste the app ID"
        placeholder="Paste your app ID here"
        autoComplete="off"
        value={values.appId}
        onChange={(text) => setField("appId", text)}
        disabled={isConnecting}
      />
      <CredentialField
        label="Paste the auth token"
        type="password"
        placeholder="Paste your auth token here"
        autoComplete="off"
        value={values.authToken}
        onChange={(text) => setField("authToken", text)}
        disabled={isConnecting}
      />
    </IntegrationConnectForm>
  );
}
