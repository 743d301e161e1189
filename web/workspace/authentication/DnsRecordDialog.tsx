import { useVerifySsoDomain } from "../../account/workspaceQueries";
import type { SsoDomainPreview, SsoDomainRecord } from "../../api/workspacesApi";
import { Button } from "../../ui/Button";
import { DialogFooter } from "../../ui/Dialog";
import { toast } from "../../ui/toast";
import { type CheckIssue, CheckIssuePanel, CopyField, Emphasis, NumberedSteps } from "../common/instructions";
import { PortalDialog } from "../common/PortalDialog";
import { failureDetail } from "../common/reportFailure";
import { checkAdvice, isSubdomain, relativeRecordName } from "./ssoDomains";

export const checkFailure = (error: unknown): CheckIssue => ({
  title: "Could not run the check",
  detail: failureDetail(error),
});

interface DnsRecordDialogProps {
  slug: string;
  entry: SsoDomainRecord;
  onClose: () => void;
}

export function DnsRecordDialog({ slug, entry, onClose }: DnsRecordDialogProps) {
  const verify = useVerifySsoDomain(slug);
  const check = () =>
    verify.mutate([entry.id], {
      onSuccess: ({ status, lastCheckResult }) => {
        if (status === "verified") toast.info("Domain verified");
        else if (lastCheckResult === "no_record") toast.info("Not visible yet", checkAdvice(lastCheckResult));
        else toast.warning(`${entry.domain} isn’t verified yet`, checkAdvice(lastCheckResult));
        onClose();
      },
    });

  return (
    <PortalDialog title={`DNS record for ${entry.domain}`} onClose={onClose}>
      <DnsRecordSteps {...entry} />
      {verify.isError && <CheckIssuePanel {...checkFailure(verify.error)} />}
      <DialogFooter>
        <Button variant="outline" onClick={onClose}>
          Close
        </Button>
        <Button loading={verify.isPending} onClick={check}>
          Verify
        </Button>
      </DialogFooter>
    </PortalDialog>
  );
}

export function DnsRecordSteps({ domain, record }: SsoDomainPreview) {
  return (
    <>
      <NumberedSteps>
        <li>Sign in to your DNS host.</li>
        <li>Create a new record and paste in the three values below.</li>
        <li>
          Save the record, then come back here and click <Emphasis>Verify</Emphasis>.
        </li>
      </NumberedSteps>
      <div className="grid grid-cols-[96px_minmax(0,1fr)] gap-3 *:last:col-span-2">
        <DnsRecordField label="Type" value={record?.type} />
        <DnsRecordField label="Name" value={relativeRecordName({ domain, record })} />
        <DnsRecordField label="Value" value={record?.value} />
      </div>
      {isSubdomain(domain) && (
        <p className="text-body-sm text-ink-muted wrap-anywhere">
          The record's full name is <Emphasis>{record?.name}</Emphasis>. If your DNS host lists only a parent
          of {domain}, enter the part of it before that parent.
        </p>
      )}
    </>
  );
}

function DnsRecordField({ label, value = "" }: { label: string; value?: string }) {
  return <CopyField label={label} value={value} />;
}
