import { useRef, useState } from "react";
import { useParams, useSearchParams } from "react-router";
import { workspacesApi } from "../../api/workspacesApi";
import { Button } from "../../ui/Button";
import { Emphasis } from "../common/instructions";
import { failureDetail } from "../common/reportFailure";
import { StandalonePage } from "../common/StandalonePage";
import { SSO_SETUP_FAILED } from "./ssoDomains";

/** Anybody can link here, so the identity provider's setup starts only after the user has confirmed it. */
export default function SsoSetupLauncher() {
  const { workspace: slug = "" } = useParams();
  const domain = useSearchParams()[0].get("domain") ?? "";
  const [failure, setFailure] = useState<string | null>(null);
  const [isBusy, setBusy] = useState(false);
  const hasStarted = useRef(false);

  async function start() {
    if (hasStarted.current) return;
    hasStarted.current = true;
    setBusy(true);
    try {
      window.location.replace((await workspacesApi.startSsoSelfService(slug, domain)).url);
    } catch (error) {
      const message = failureDetail(error, "Could not start the setup. Please try again.");
      setFailure(message);
      window.opener?.postMessage({ type: SSO_SETUP_FAILED, message }, window.location.origin);
    }
  }

  const error = slug && domain ? failure : "This setup link is missing its workspace or domain.";
  return (
    <StandalonePage title={error ? "We couldn’t start the setup" : "Set up single sign-on"}>
      <div className="flex flex-col gap-3 text-ink-muted wrap-anywhere">
        <p aria-live="polite">
          {error ?? (
            <>
              You are about to set up an identity provider for <Emphasis>{domain}</Emphasis> in the{" "}
              <Emphasis>{slug}</Emphasis> workspace.
            </>
          )}
        </p>
        <p>
          {error
            ? "You can close this tab and try again from the workspace."
            : "If you did not start this from your workspace settings, close this tab."}
        </p>
      </div>
      {!error && (
        <Button className="mt-8" loading={isBusy} onClick={() => void start()}>
          Continue to setup
        </Button>
      )}
    </StandalonePage>
  );
}
