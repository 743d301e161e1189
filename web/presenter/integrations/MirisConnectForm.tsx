import { Copy, RotateCw } from "lucide-react";
import { useEffect, useState } from "react";
import type { MirisOAuthStart } from "../../api/mirisApi";
import { mirisApi } from "../../api/mirisApi";
import { MirisLogo } from "../../scene3d/account/MirisLogo";
import { MIRIS_START_FAILED_TEXT, useMirisOAuthPolling } from "../../scene3d/account/useMirisOAuthPolling";
import { copyText } from "../../ui/clipboard";
import { IconButton } from "../../ui/IconButton";
import { toast } from "../../ui/toast";
import { ConnectInstructions, IntegrationConnectForm } from "./IntegrationConnectForm";

const FAILURE = { group: "miris-auth-error" };
const COPY = { group: "miris-copy" };

async function copy(code: string): Promise<void> {
  if (await copyText(code)) toast.info("Authorization code copied", COPY);
  else toast.error("Failed to copy code", COPY);
}

/** Connects a Miris account by a code that the presenter enters there. */
export function MirisConnectForm({ onConnected }: { onConnected: () => void }) {
  const [authorization, setAuthorization] = useState<MirisOAuthStart | null>(null);
  const [hasNoCode, setHasNoCode] = useState(false);
  /** Each failure needs a new code. */
  const [attempt, setAttempt] = useState(1);
  const { isPolling, startPolling } = useMirisOAuthPolling({
    onConnected,
    onError(message) {
      toast.error(message, FAILURE);
      setAttempt(attempt + 1);
    },
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each attempt
  useEffect(() => {
    let isWanted = true;
    setAuthorization(null);
    setHasNoCode(false);
    mirisApi.startOAuth().then(
      (started) => isWanted && setAuthorization(started),
      () => {
        if (!isWanted) return;
        setHasNoCode(true);
        toast.error(MIRIS_START_FAILED_TEXT, FAILURE);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [attempt]);

  const code = authorization?.user_code;
  return (
    <IntegrationConnectForm
      title="Connect to Miris"
      logo={<MirisLogo size={20} />}
      instructions={
        <ConnectInstructions heading="Sign in to Miris">
          In your Miris portal, click your name in the top-right corner and select{" "}
          <strong>Authorization</strong>.
        </ConnectInstructions>
      }
      onSubmit={() => void startPolling(authorization?.interval ?? 0)}
      submitLabel="Connect Miris account"
      isSubmitting={isPolling}
      submitDisabled={!code}
    >
      <div className="flex flex-col gap-1.5">
        <span className="text-body-sm text-ink-muted">Copy authorization code into Miris</span>
        <div className="flex h-[42px] items-center rounded-md border border-line-field bg-field pr-1 pl-3">
          <output data-testid="miris-user-code" className="min-w-0 flex-1 truncate text-body-md tabular-nums">
            {code ?? "—"}
          </output>
          {hasNoCode ? (
            <IconButton label="Try again" onClick={() => setAttempt(attempt + 1)}>
              <RotateCw size={16} />
            </IconButton>
          ) : (
            <IconButton
              label="Copy authorization code"
              disabled={!code}
              onClick={() => code && void copy(code)}
            >
              <Copy size={16} />
            </IconButton>
          )}
        </div>
      </div>
    </IntegrationConnectForm>
  );
}
