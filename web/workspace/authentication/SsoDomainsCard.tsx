import { useState } from "react";
import { useRemoveSsoDomain, useUpdateSsoDomain } from "../../account/workspaceQueries";
import type { SsoDomainChange, SsoDomainRecord } from "../../api/workspacesApi";
import { matchesSearch } from "../../lib/matchesSearch";
import { Button } from "../../ui/Button";
import { SearchInput } from "../../ui/SearchInput";
import { Toggle } from "../../ui/Toggle";
import { toast } from "../../ui/toast";
import { EmptyState, PortalCard } from "../common/PortalCard";
import { ActionsMenu, type Column, PortalRow, PortalTable, SpanningRow, Status } from "../common/PortalTable";
import { reportFailure } from "../common/reportFailure";
import { AddSsoDomainDialog } from "./AddSsoDomainDialog";
import { AuthConfirmDialog } from "./AuthConfirmDialog";
import { DnsRecordDialog } from "./DnsRecordDialog";

const COLUMNS: readonly Column[] = [
  { label: "Domain" },
  { label: "Status", className: "max-md:flex-1 md:w-[26%]" },
  { label: "Require SSO", className: "md:w-[15%]" },
  { label: "Auto-add member", className: "md:w-[17%]" },
  { label: "Action", className: "md:w-16 md:text-right", isActions: true },
];

const STATUSES = {
  pending: { label: "Pending", tone: "warning" },
  verified: { label: "Verified", tone: "success" },
  failed: { label: "Failed", tone: "danger" },
} as const;

const CHECK_RESULTS: Record<string, string> = {
  no_record: "Record not found yet",
  token_mismatch: "Record value doesn't match",
  dns_error: "Couldn't reach the domain's DNS",
  expired: "Timed out. Remove it and set up SSO again.",
  conflict: "Verified by another workspace",
};

const NOT_VERIFIED_TEXT = "Available once the domain is verified";

interface SsoDomainsCardProps {
  slug: string;
  domains: readonly SsoDomainRecord[];
  canManage: boolean;
}

export function SsoDomainsCard({ slug, domains, canManage }: SsoDomainsCardProps) {
  const [search, setSearch] = useState("");
  const [isAdding, setAdding] = useState(false);
  const shown = domains.filter(({ domain }) => matchesSearch(domain, search));
  const isEmpty = domains.length === 0;
  const addButton = (variant: "primary" | "outline") =>
    canManage && (
      <Button variant={variant} size="sm" onClick={() => setAdding(true)}>
        Add domain
      </Button>
    );

  return (
    <PortalCard
      title="SSO domains"
      className="gap-2 pb-2"
      action={
        isEmpty ? (
          addButton("outline")
        ) : (
          <div className="flex gap-2 max-sm:w-full">
            <SearchInput
              placeholder="Search"
              aria-label="Search domains"
              value={search}
              onChange={(event) => setSearch(event.target.value)}
              className="min-w-0 flex-1 sm:w-64"
              inputClassName="h-8 text-body-sm"
            />
            {addButton("primary")}
          </div>
        )
      }
    >
      {isEmpty ? (
        <EmptyState
          title="No domains added yet"
          text="Add the domain your team uses for email addresses. You’ll publish a DNS record to verify ownership."
          className="pt-6"
        >
          {addButton("primary")}
        </EmptyState>
      ) : (
        <PortalTable columns={COLUMNS}>
          {shown.map((entry) => (
            <SsoDomainRow
              key={entry.id}
              slug={slug}
              entry={entry}
              isOnly={domains.length === 1}
              canManage={canManage}
            />
          ))}
          {shown.length === 0 && <SpanningRow kind="empty">No domains match your search.</SpanningRow>}
        </PortalTable>
      )}
      {isAdding && (
        <AddSsoDomainDialog
          slug={slug}
          listed={domains.map(({ domain }) => domain)}
          onClose={() => setAdding(false)}
        />
      )}
    </PortalCard>
  );
}

interface SsoDomainRowProps {
  slug: string;
  entry: SsoDomainRecord;
  /** The workspace has no other domain. */
  isOnly: boolean;
  canManage: boolean;
}

/** Each row owns its dialogs, so a late response can never close the dialog of another domain. */
function SsoDomainRow({ slug, entry, isOnly, canManage }: SsoDomainRowProps) {
  const update = useUpdateSsoDomain(slug);
  const remove = useRemoveSsoDomain(slug);
  const [dialog, setDialog] = useState<"verify" | "remove" | { enforced: boolean } | null>(null);
  const close = () => setDialog(null);
  const { id, domain, status } = entry;
  const isVerified = status === "verified";

  const change = (policy: SsoDomainChange) =>
    update.mutateAsync([id, policy]).catch(reportFailure("Could not update the domain"));
  const removeNow = () =>
    remove
      .mutateAsync([id])
      .then(() => {
        toast.info("Domain removed");
        // The row itself goes once the list has been read again, which can fail.
        close();
      })
      .catch(reportFailure("Could not remove the domain"));

  const actions = [
    ...(status === "pending" ? [{ label: "Re-verify domain", run: () => setDialog("verify") }] : []),
    { label: "Remove domain", run: isVerified || isOnly ? () => setDialog("remove") : removeNow },
  ];
  const policySwitch = (label: string, checked: boolean, onChange: (checked: boolean) => void) =>
    isVerified ? (
      <Toggle
        size="lg"
        className="flex"
        ariaLabel={label}
        checked={checked}
        disabled={!canManage}
        onChange={onChange}
      />
    ) : (
      <span role="img" title={NOT_VERIFIED_TEXT} aria-label={NOT_VERIFIED_TEXT} className="text-ink-muted">
        —
      </span>
    );

  return (
    <>
      <PortalRow>
        <span className="block truncate py-1.5 font-medium">{domain}</span>
        <div>
          <Status tone={STATUSES[status].tone}>{STATUSES[status].label}</Status>
          <p className="pl-4 text-body-xs text-ink-muted">{CHECK_RESULTS[entry.lastCheckResult ?? ""]}</p>
        </div>
        {policySwitch(`Require SSO for ${domain}`, entry.enforced, (enforced) => setDialog({ enforced }))}
        {policySwitch(
          `Auto-add members for ${domain}`,
          entry.autoJoin,
          (autoJoin) => void change({ autoJoin }),
        )}
        {canManage && <ActionsMenu subject={domain} actions={actions} />}
      </PortalRow>
      {dialog === "verify" && <DnsRecordDialog slug={slug} entry={entry} onClose={close} />}
      {dialog === "remove" && (
        <RemoveSsoDomainDialog domain={domain} isOnly={isOnly} onConfirm={removeNow} onClose={close} />
      )}
      {dialog && typeof dialog === "object" && (
        <RequireSsoDialog
          domain={domain}
          enforced={dialog.enforced}
          onConfirm={() => change(dialog).finally(close)}
          onClose={close}
        />
      )}
    </>
  );
}

interface DomainDialogProps {
  domain: string;
  onConfirm: () => Promise<unknown>;
  onClose: () => void;
}

function RemoveSsoDomainDialog({ domain, isOnly, ...request }: DomainDialogProps & { isOnly: boolean }) {
  return (
    <AuthConfirmDialog title={`Remove ${domain}?`} confirmLabel="Remove domain" {...request}>
      <p>
        Quorvane will no longer offer SSO to members with an {domain} address. You will need to re-add and
        verify this domain to use it again.
      </p>
      {isOnly && (
        <p>
          This is your only domain, so your identity provider setup is removed too and SSO will need to be set
          up again. To keep it, add the correct domain before removing this one.
        </p>
      )}
    </AuthConfirmDialog>
  );
}

function RequireSsoDialog({ domain, enforced, ...request }: DomainDialogProps & { enforced: boolean }) {
  if (!enforced) {
    return (
      <AuthConfirmDialog
        title={`Stop requiring single sign-on for ${domain}?`}
        confirmLabel="Stop requiring SSO"
        {...request}
      >
        Members with an {domain} address can now use SSO or any sign in method enabled below.
      </AuthConfirmDialog>
    );
  }
  return (
    <AuthConfirmDialog
      title={`Require single sign-on for ${domain}?`}
      confirmLabel="Require SSO"
      {...request}
    >
      <p>
        Everyone with an {domain} address will have to sign in through your identity provider. Other sign in
        methods (like Google or Microsoft) will stop working.
      </p>
      <p>Who is signed in stays signed in: remove people who leave from Members, too.</p>
    </AuthConfirmDialog>
  );
}
