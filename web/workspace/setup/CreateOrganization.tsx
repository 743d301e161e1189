import { ArrowLeft } from "lucide-react";
import { type FormEvent, useState } from "react";
import { Navigate, useNavigate } from "react-router";
import { WorkspaceLoadError } from "../../account/WorkspaceLoadError";
import { useCreateWorkspace, useInviteMember, useWorkspaces } from "../../account/workspaceQueries";
import { workspacePath } from "../../account/workspaceSelection";
import { sanitizeSlugInput, slugify, validateSlug } from "../../account/workspaceSlug";
import { apiErrorMessage, apiErrorStatus } from "../../api/errors";
import type { NewInvitation } from "../../api/workspacesApi";
import { useFirstLoad } from "../../stores/queryClient";
import { Button } from "../../ui/Button";
import { Input } from "../../ui/Input";
import { LoadingView } from "../../ui/LoadingView";
import { SingleSelect } from "../../ui/SingleSelect";
import { toast } from "../../ui/toast";
import { isValidEmail } from "../common/emailAddresses";
import { Field, SlugInput, useSettled } from "../common/fields";
import { Emphasis } from "../common/instructions";
import { TRY_AGAIN } from "../common/reportFailure";
import { StandalonePage } from "../common/StandalonePage";
import { usePortalDetour } from "../portalNavigation";

const ROLE_OPTIONS = [
  { value: "member", label: "Member" },
  { value: "admin", label: "Admin" },
] as const;

interface Naming {
  name: string;
  /** Null while the slug follows the name. */
  typedSlug: string | null;
}

const effectiveSlug = ({ name, typedSlug }: Naming) => typedSlug || slugify(name);

/** The wizard in which an owner sets up an organisation that is still "pending_setup". */
export default function CreateOrganization() {
  const navigate = useNavigate();
  const detour = usePortalDetour();
  const list = useWorkspaces(detour === null);
  const isLoading = useFirstLoad(list);
  const create = useCreateWorkspace();
  const [step, setStep] = useState<"name" | "invite" | "done">("name");
  const [naming, setNaming] = useState<Naming>({ name: "", typedSlug: null });
  const [invitation, setInvitation] = useState<NewInvitation>({ email: "", role: "member" });
  const [running, setRunning] = useState<"skip" | "finish" | null>(null);
  const slug = effectiveSlug(naming);
  const invite = useInviteMember(slug);

  async function onRefused(error: unknown) {
    const message = apiErrorMessage(error);
    const isConflict = apiErrorStatus(error) === 409;
    // The user has an organisation already; with a fresh list, the first step leads there.
    if (isConflict && /belong/i.test(message ?? "")) await list.refetch();
    else {
      const reason = isConflict ? (message ?? "That URL is already in use.") : TRY_AGAIN;
      toast.error("Could not create workspace", reason);
    }
    if (isConflict) setStep("name");
  }

  async function submit(action: "skip" | "finish") {
    setRunning(action);
    try {
      await create.mutateAsync({ name: naming.name, slug });
      if (action === "finish") {
        await invite
          .mutateAsync([{ ...invitation, email: invitation.email.trim() }])
          .catch(() => toast.error("Invite not sent", "You can invite them later from the Members tab."));
      }
      setStep("done");
    } catch (error) {
      await onRefused(error);
    } finally {
      setRunning(null);
    }
  }

  if (step === "done") {
    return (
      <StandalonePage title="Workspace setup complete!">
        <p className="text-ink-muted wrap-anywhere">
          <Emphasis>{naming.name}</Emphasis> is ready to use.
        </p>
        <Button className="mt-8" onClick={() => void navigate(`${workspacePath(slug)}/overview`)}>
          Go to my dashboard
        </Button>
      </StandalonePage>
    );
  }
  if (step === "invite") {
    return (
      <InviteStep
        invitation={invitation}
        running={running}
        onChange={setInvitation}
        onBack={() => setStep("name")}
        onSubmit={(action) => void submit(action)}
      />
    );
  }

  // Only the first step is gated: later, the refreshed list shows the organisation as active.
  if (detour) return <Navigate to={detour} replace />;
  if (isLoading) return <LoadingView />;
  if (!list.data) return <WorkspaceLoadError onRetry={list.refetch} />;
  const owned = list.data.find(({ type, role }) => type === "org" && role === "owner");
  if (!owned) return <Navigate to="/home" replace />;
  if (owned.status === "active") return <Navigate to={workspacePath(owned.slug)} replace />;
  return <NameStep naming={naming} onChange={setNaming} onContinue={() => setStep("invite")} />;
}

const onFormSubmit = (run: () => void) => (event: FormEvent) => {
  event.preventDefault();
  run();
};

interface NameStepProps {
  naming: Naming;
  onChange: (naming: Naming) => void;
  onContinue: () => void;
}

function NameStep({ naming, onChange, onContinue }: NameStepProps) {
  const slug = effectiveSlug(naming);
  const problem = validateSlug(slug);
  const shownProblem = useSettled(problem);
  return (
    <StandalonePage title="Welcome to Quorvane! Let’s set up your workspace">
      <p className="text-ink-muted">Enter your info below to get started.</p>
      <form data-wizard className="mt-8 flex flex-col" onSubmit={onFormSubmit(onContinue)}>
        <Field label="Workspace name">
          {(control) => (
            <Input
              {...control}
              autoFocus
              placeholder="Enter your workspace name"
              value={naming.name}
              onChange={(event) => onChange({ ...naming, name: event.target.value })}
            />
          )}
        </Field>
        <Field
          label="Workspace URL"
          error={shownProblem}
          hint="Your team will use this link to access your workspace."
        >
          {(control) => (
            <SlugInput
              {...control}
              placeholder="your-workspace"
              value={naming.typedSlug ?? slug}
              onChange={(event) => onChange({ ...naming, typedSlug: sanitizeSlugInput(event.target.value) })}
            />
          )}
        </Field>
        <Button type="submit" className="mt-8" disabled={!naming.name.trim() || !slug || problem !== null}>
          Continue
        </Button>
      </form>
    </StandalonePage>
  );
}

interface InviteStepProps {
  invitation: NewInvitation;
  running: "skip" | "finish" | null;
  onChange: (invitation: NewInvitation) => void;
  onBack: () => void;
  onSubmit: (action: "skip" | "finish") => void;
}

function InviteStep({ invitation, running, onChange, onBack, onSubmit }: InviteStepProps) {
  const isBusy = running !== null;
  return (
    <StandalonePage title="Invite your team">
      <p className="text-ink-muted">Add teammates now or skip and do it later from the Members tab.</p>
      <form data-wizard className="mt-8" noValidate onSubmit={onFormSubmit(() => onSubmit("finish"))}>
        <div className="flex gap-2">
          <Input
            autoFocus
            type="email"
            aria-label="Email address"
            placeholder="Email address"
            value={invitation.email}
            onChange={(event) => onChange({ ...invitation, email: event.target.value })}
          />
          <SingleSelect
            ariaLabel="Role"
            options={ROLE_OPTIONS}
            value={invitation.role}
            onChange={(role) => onChange({ ...invitation, role })}
            align="end"
            className="w-28"
            contentClassName="w-32"
          />
        </div>
        <div className="mt-8 flex gap-2">
          <Button variant="ghost" className="mr-auto -ml-2 px-2" disabled={isBusy} onClick={onBack}>
            <ArrowLeft size={16} />
            Back
          </Button>
          <Button
            variant="outline"
            loading={running === "skip"}
            disabled={isBusy}
            onClick={() => onSubmit("skip")}
          >
            Skip for now
          </Button>
          <Button
            type="submit"
            loading={running === "finish"}
            disabled={isBusy || !isValidEmail(invitation.email)}
          >
            Finish
          </Button>
        </div>
      </form>
    </StandalonePage>
  );
}
