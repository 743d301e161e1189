import { useDamCredentialForm } from "../../sources/cloud/connection/useDamCredentialForm";
import { CredentialFields } from "../../sources/cloud/integrations/CredentialFields";
import { CREDENTIAL_TEXTS, credentialTitle } from "../../sources/cloud/integrations/credentialTexts";
import { openCredentialPage } from "../../sources/cloud/integrations/openCredentialPage";
import type { ConnectFormProps } from "../../sources/cloud/ProviderPanel";
import { ProviderIcon } from "../../ui/ProviderIcon";
import { ConnectInstructions, IntegrationConnectForm } from "./IntegrationConnectForm";

type Props = Pick<ConnectFormProps, "onConnected">;
export const IconikConnectForm = (props: Props) => <CredentialConnectForm damType="iconik" {...props} />;
export const FlowPtConnectForm = (props: Props) => <CredentialConnectForm damType="flowpt" {...props} />;

/** Connects a provider by pasted credentials, in the console. */
function CredentialConnectForm({ damType, onConnected }: Props & Pick<ConnectFormProps, "damType">) {
  const form = useDamCredentialForm(damType, onConnected);
  const { heading, note, instructions, submitLabel, fields } = CREDENTIAL_TEXTS[damType].console;
  const [before, link, after] = instructions;
  return (
    <IntegrationConnectForm
      title={credentialTitle(damType)}
      logo={<ProviderIcon provider={damType} size={20} />}
      instructions={
        <ConnectInstructions heading={heading} note={note}>
          {before}
          <button
            type="button"
            className="font-bold text-accent hover:underline"
            onClick={() => void openCredentialPage(damType)}
          >
            {link}
          </button>
          {after}
        </ConnectInstructions>
      }
      onSubmit={() => void form.submit()}
      submitLabel={submitLabel}
      isSubmitting={form.isConnecting}
      submitDisabled={!form.isComplete}
    >
      <CredentialFields form={form} fields={fields} labelClassName="text-body-sm text-ink-muted" />
    </IntegrationConnectForm>
  );
}
