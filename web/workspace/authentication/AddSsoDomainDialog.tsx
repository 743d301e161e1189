import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useAddSsoDomain, useClaimSsoDomain, useVerifySsoDomain } from "../../account/workspaceQueries";
import { workspacePath } from "../../account/workspaceSelection";
import type { SsoDomainPreview } from "../../api/workspacesApi";
import { workspacesApi } from "../../api/workspacesApi";
import { Button } from "../../ui/Button";
import { DialogFooter } from "../../ui/Dialog";
import { Input } from "../../ui/Input";
import { isComposing } from "../../ui/isComposing";
import { Field } from "../common/fields";
import { type CheckIssue, CheckIssuePanel, StepHeading } from "../common/instructions";
import { PortalDialog } from "../common/PortalDialog";
import { failureDetail } from "../common/reportFailure";
import { checkFailure, DnsRecordSteps } from "./DnsRecordDialog";
import { EXAMPLE_DOMAIN, parseDomain, parseSetupFailure } from "./ssoDomains";

/** One try at adding a domain; "Continue" starts a new one. */
interface Attempt {
  preview: SsoDomainPreview;
  /** Only for the workspace's first domain, which also sets up the identity provider. */
  selfService?: { url: string; isBlocked: boolean };
}

interface AddSsoDomainDialogProps {
  slug: string;
  /** The workspace's domains. */
  listed: readonly string[];
  onClose: () => void;
}

export function AddSsoDomainDialog({ slug, listed, onClose }: AddSsoDomainDialogProps) {
  const [typed, setTyped] = useState("");
  const [attempt, setAttempt] = useState<Attempt | null>(null);
  return (
    <PortalDialog title="Add an SSO domain" isFilled={typed !== ""} onClose={onClose}>
      {attempt ? (
        <VerifyStep slug={slug} attempt={attempt} onBack={() => setAttempt(null)} onDone={onClose} />
      ) : (
        <DomainStep
          slug={slug}
          listed={listed}
          typed={typed}
          onType={setTyped}
          onStart={setAttempt}
          onClose={onClose}
        />
      )}
    </PortalDialog>
  );
}

interface DomainStepProps extends AddSsoDomainDialogProps {
  typed: string;
  onType: (typed: string) => void;
  onStart: (attempt: Attempt) => void;
}

function DomainStep({ slug, listed, typed, onType, onStart, onClose }: DomainStepProps) {
  const [error, setError] = useState<string | null>(null);
  const [isLookingUp, setLookingUp] = useState(false);

  async function proceed() {
    const parsed = parseDomain(typed, listed);
    if ("error" in parsed) return setError(parsed.error);
    setError(null);
    // Before the first await: a browser opens a tab only while it handles the click.
    const url = `${workspacePath(slug)}/sso-setup?domain=${encodeURIComponent(parsed.domain)}`;
    const selfService = listed.length === 0 ? { url, isBlocked: !window.open(url, "_blank") } : undefined;
    setLookingUp(true);
    try {
      onStart({ preview: await workspacesApi.previewSsoDomain(slug, parsed.domain), selfService });
    } catch (failure) {
      setError(failureDetail(failure, "We could not use that domain. Check the spelling and try again."));
    } finally {
      setLookingUp(false);
    }
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === "Enter" && !isComposing(event) && !isLookingUp) void proceed();
  }

  return (
    <>
      <StepHeading title="Step 1 of 2: Enter the domain">
        <p>Enter the domain your team uses for email addresses. You only need the part after the @.</p>
      </StepHeading>
      <Field label="Domain" error={error}>
        {(control) => (
          <Input
            {...control}
            autoFocus
            autoCapitalize="none"
            spellCheck={false}
            placeholder={EXAMPLE_DOMAIN}
            value={typed}
            onChange={(event) => {
              onType(event.target.value);
              setError(null);
            }}
            onKeyDown={onKeyDown}
          />
        )}
      </Field>
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <Button loading={isLookingUp} disabled={typed.trim() === ""} onClick={() => void proceed()}>
          Continue
        </Button>
      </DialogFooter>
    </>
  );
}

interface VerifyStepProps {
  slug: string;
  attempt: Attempt;
  onBack: () => void;
  onDone: () => void;
}

function VerifyStep({ slug, attempt: { preview, selfService }, onBack, onDone }: VerifyStepProps) {
  const add = useAddSsoDomain(slug);
  const claim = useClaimSsoDomain(slug);
  const verify = useVerifySsoDomain(slug);
  const [issue, setIssue] = useState<CheckIssue | null>(null);
  // Kept over retries, so that a failed check doesn't add the domain a second time.
  const addedId = useRef<string>(undefined);

  useEffect(() => {
    if (!selfService) return;
    const onMessage = (event: MessageEvent) => {
      const title = parseSetupFailure(event, window.location.origin);
      if (title !== undefined) setIssue(title ? { title } : null);
    };
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, [selfService]);

  async function addAndVerify() {
    const { domain } = preview;
    setIssue(null);
    try {
      addedId.current ??= (
        await (selfService ? claim.mutateAsync([domain]) : add.mutateAsync([{ domain }]))
      ).id;
    } catch (error) {
      const fallback = selfService
        ? "Finish setting up your identity provider in the other tab, then try again."
        : "Could not add that domain. Please try again.";
      return setIssue({ title: failureDetail(error, fallback) });
    }
    verify.mutate([addedId.current], {
      // Also when the record isn't visible yet: the list says so.
      onSuccess: onDone,
      onError: (error) => setIssue(checkFailure(error)),
    });
  }

  return (
    <>
      <StepHeading title="Step 2 of 2: Verify ownership">
        <p>
          Verify your DNS host (this may be your registrar or a separate provider such as Cloudflare, GoDaddy,
          or Namecheap).
        </p>
        {selfService && <SetupTabNote {...selfService} />}
      </StepHeading>
      <DnsRecordSteps {...preview} />
      {issue && <CheckIssuePanel {...issue} />}
      <DialogFooter>
        <Button variant="outline" onClick={onBack}>
          Back
        </Button>
        <Button
          loading={add.isPending || claim.isPending || verify.isPending}
          onClick={() => void addAndVerify()}
        >
          Verify
        </Button>
      </DialogFooter>
    </>
  );
}

function SetupTabNote({ url, isBlocked }: NonNullable<Attempt["selfService"]>) {
  if (!isBlocked) {
    return (
      <p>
        We opened your identity provider setup in another tab. Finish there, then publish the record below and
        come back to verify.
      </p>
    );
  }
  return (
    <p>
      Your browser blocked the setup tab.{" "}
      <a
        href={url}
        // biome-ignore lint/security/noBlankTarget: the tab is our own, and reports failures through its opener
        target="_blank"
        rel="opener"
        className="text-accent underline underline-offset-3"
      >
        Open the setup
      </a>
      , then publish the record below.
    </p>
  );
}
