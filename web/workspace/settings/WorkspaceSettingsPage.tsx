import { useMutation } from "@tanstack/react-query";
import { Download } from "lucide-react";
import { type FormEvent, useState } from "react";
import { useNavigate } from "react-router";
import { setWorkspaceSlug } from "../../account/useCurrentWorkspace";
import { useUpdateWorkspaceSettings } from "../../account/workspaceQueries";
import { workspacePath } from "../../account/workspaceSelection";
import { workspacesApi } from "../../api/workspacesApi";
import { Button } from "../../ui/Button";
import { Input } from "../../ui/Input";
import { toast } from "../../ui/toast";
import { Field, SlugInput, useSettled } from "../common/fields";
import { PortalCard } from "../common/PortalCard";
import { usePortal } from "../common/portalContext";
import { reportFailure, TRY_AGAIN } from "../common/reportFailure";
import { checkDraft, type Settings, startDraft, withName, withSlug } from "./settingsForm";

/** The browser reads the object URL after the click has returned. */
const AUDIT_LINK_REVOKE_DELAY_MS = 1000;

export default function WorkspaceSettingsPage() {
  const { slug, workspace, can } = usePortal();
  const navigate = useNavigate();
  const update = useUpdateWorkspaceSettings(slug);
  const name = workspace.organization?.name ?? "";

  async function save(settings: Settings) {
    // Another admin may have changed the rest since this page has read it.
    const change = {
      ...(settings.name !== name && { name: settings.name }),
      ...(settings.slug !== slug && { slug: settings.slug }),
    };
    await update.mutateAsync([change]);
    toast.info("Settings saved", "Workspace settings have been updated.");
    // The user may be in another workspace by now. On any page of this one, the URL is out of date.
    const isStillHere = `${window.location.pathname}/`.startsWith(`${workspacePath(slug)}/`);
    if (settings.slug === slug || !isStillHere) return;
    setWorkspaceSlug(settings.slug);
    await navigate(workspacePath(settings.slug), { replace: true });
  }

  return (
    <div className="flex flex-col gap-4">
      <WorkspaceSettingsForm
        // Newly saved values reset the form.
        key={name}
        saved={{ name, slug }}
        canManage={can("settings:manage")}
        onSave={(settings) => save(settings).catch(reportFailure("Could not save settings"))}
      />
      {can("audit:export") && <AuditLogSection slug={slug} />}
    </div>
  );
}

interface WorkspaceSettingsFormProps {
  saved: Settings;
  canManage: boolean;
  onSave: (settings: Settings) => Promise<void>;
}

function WorkspaceSettingsForm({ saved, canManage, onSave }: WorkspaceSettingsFormProps) {
  const [draft, setDraft] = useState(() => startDraft(saved));
  // A mutation's own flag comes a moment after the click: a double click would save twice, the second time at
  // the former URL.
  const [isSaving, setSaving] = useState(false);
  const check = checkDraft(draft, saved);
  const nameError = useSettled(check.nameError);
  const slugError = useSettled(check.slugError);

  function submit(event: FormEvent) {
    event.preventDefault();
    setSaving(true);
    void onSave({ name: draft.name, slug: draft.slug }).finally(() => setSaving(false));
  }

  return (
    <PortalCard title="Workspace settings" className="pb-6">
      <form className="flex flex-col gap-2" onSubmit={submit}>
        <Field label="Workspace name" error={nameError} hint={check.nameNote}>
          {(control) => (
            <Input
              {...control}
              disabled={!canManage}
              value={draft.name}
              onChange={(event) => setDraft(withName(draft, event.target.value, saved))}
            />
          )}
        </Field>
        <Field label="Workspace URL" error={slugError} hint={check.slugNote}>
          {(control) => (
            <SlugInput
              {...control}
              disabled={!canManage}
              value={draft.slug}
              onChange={(event) => setDraft(withSlug(draft, event.target.value))}
            />
          )}
        </Field>
        <Button
          type="submit"
          className="mt-1 self-start"
          loading={isSaving}
          disabled={!canManage || !check.canSave}
        >
          Save changes
        </Button>
      </form>
    </PortalCard>
  );
}

function AuditLogSection({ slug }: { slug: string }) {
  const download = useMutation({
    mutationFn: async () => saveFile(await workspacesApi.downloadAuditLog(slug)),
    onError: () => toast.error("Could not download the audit log", TRY_AGAIN),
  });
  return (
    <PortalCard title="Audit log" className="gap-2 pb-6">
      <p className="text-ink-muted">
        Admin and security activity in this workspace: who did what, and when. Covers the last 12 months.
      </p>
      <Button
        variant="outline"
        className="mt-3 self-start"
        loading={download.isPending}
        onClick={() => download.mutate()}
      >
        {!download.isPending && <Download size={16} />}
        Download CSV
      </Button>
    </PortalCard>
  );
}

function saveFile({ blob, filename }: { blob: Blob; filename: string }): void {
  const href = URL.createObjectURL(blob);
  setTimeout(() => URL.revokeObjectURL(href), AUDIT_LINK_REVOKE_DELAY_MS);
  const link = Object.assign(document.createElement("a"), { href, download: filename, hidden: true });
  document.body.append(link);
  link.click();
  link.remove();
}
