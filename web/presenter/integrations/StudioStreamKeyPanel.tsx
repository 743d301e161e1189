import { Check, Copy } from "lucide-react";
import { StudioLogo } from "../../sources/cloud/integrations/integrationRows";
import { useStudioStreamKey } from "../../sources/cloud/integrations/useStudioStreamKey";
import { IconButton } from "../../ui/IconButton";
import { toast } from "../../ui/toast";
import { useCopy } from "../../ui/useCopy";
import { ConnectInstructions, IntegrationConnectForm } from "./IntegrationConnectForm";

export default function StudioStreamKeyPanel() {
  const { streamKey, isLoading } = useStudioStreamKey();
  const { isCopied, copy } = useCopy();

  return (
    <IntegrationConnectForm
      title="Connect to Tessavon Studio"
      logo={<StudioLogo size={20} />}
      instructions={
        <ConnectInstructions heading="Start stream in Tessavon Studio">
          Start a stream in Tessavon Studio and click <strong>Quorvane</strong>.
        </ConnectInstructions>
      }
      onSubmit={() =>
        void copy(streamKey).then(
          (hasCopied) =>
            hasCopied && toast.info("Stream key copied", "Paste it into Tessavon Studio to connect."),
        )
      }
      submitLabel="Connect Tessavon Studio"
      submitDisabled={!streamKey}
    >
      <div className="flex flex-col gap-1.5">
        <span className="text-body-sm text-ink-muted">Copy stream key into Tessavon Studio</span>
        <div className="flex h-[42px] items-center rounded-md border border-line-field bg-field pr-1 pl-3">
          <output className="min-w-0 flex-1 truncate text-body-md tabular-nums" title={streamKey}>
            {isLoading ? "Loading…" : streamKey || "----"}
          </output>
          <IconButton
            label={isCopied ? "Stream key copied" : "Copy stream key"}
            disabled={!streamKey}
            onClick={() => void copy(streamKey)}
          >
            {isCopied ? <Check size={16} /> : <Copy size={16} />}
          </IconButton>
        </div>
      </div>
    </IntegrationConnectForm>
  );
}
