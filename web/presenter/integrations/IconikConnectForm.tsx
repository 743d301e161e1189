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
  const form = useIconikCredentialForm(onConnected);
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
      onSubmit={() => void form.submit()}
      submitLabel="Connect Iconik account"
      isSubmitting={form.isConnecting}
      submitDisabled={!form.isComplete}
    >
      <CredentialField
        form={form}
        name="appId"
        label="Paste the app ID"
        placeholder="Paste your app ID here"
      />
      <CredentialField
        form={form}
        name="authToken"
        type="password"
        label="Paste the auth token"
        placeholder="Paste your auth token here"
      />
    </IntegrationConnectForm>
  );
}
