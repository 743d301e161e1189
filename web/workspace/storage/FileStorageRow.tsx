import { CircleCheck, CircleX, TriangleAlert } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useByoS3Config, useDisconnectByoS3 } from "../../account/workspaceQueries";
import type { ByoS3ConfigRecord, ByoS3TestResult } from "../../api/workspacesApi";
import { formatUtcDateTime } from "../../lib/formatters";
import { Button } from "../../ui/Button";
import { DialogFooter } from "../../ui/Dialog";
import { toast } from "../../ui/toast";
import { DefaultSelectRow } from "../common/DefaultSelectRow";
import { FEATURE_DESCRIPTIONS } from "../common/featureDescriptions";
import { Emphasis } from "../common/instructions";
import { ConfirmRequestDialog, PortalDialog } from "../common/PortalDialog";
import { TRY_AGAIN } from "../common/reportFailure";
import { ByoS3Wizard } from "./ByoS3Wizard";
import { useTestByoS3 } from "./byoS3Queries";
import { ByoS3ConnectedMessage, ByoS3TestStages, CHECK_TITLES } from "./connectionCheck";

const STORAGE_OPTIONS = [
  { value: "service", label: "Tessavon storage (default)" },
  { value: "own", label: "Your own S3 bucket" },
] as const;

const STATUSES = {
  connected: { label: "Connected", icon: <CircleCheck size={14} className="text-success" /> },
  error: { label: "Connection error", icon: <TriangleAlert size={14} className="text-warning" /> },
  none: { label: "Not connected", icon: <CircleX size={14} /> },
};

/** Stands for a test whose request failed: no stage has run. */
const NO_RESULT: ByoS3TestResult = { ok: false, stages: [] };

const isConfigured = ({ roleArn, status }: ByoS3ConfigRecord) =>
  Boolean(roleArn) && (status === "connected" || status === "error");

interface FileStorageRowProps {
  slug: string;
  canManageStorage: boolean;
  /** Why nothing can be changed at the moment. */
  fileStorageLock?: string | false;
}

export function FileStorageRow({ slug, canManageStorage, fileStorageLock = false }: FileStorageRowProps) {
  const canEdit = canManageStorage && !fileStorageLock;
  const { data, isPending } = useByoS3Config(slug);
  const config = data && isConfigured(data) ? data : undefined;
  const bucket = config?.bucket ?? "";
  const test = useTestByoS3(slug);
  const [isOwnPicked, setOwnPicked] = useState(false);
  const [dialog, setDialog] = useState<"wizard" | "test" | "disconnect" | null>(null);
  const close = () => setDialog(null);

  function leaveOwnBucket() {
    setOwnPicked(false);
    if (config) setDialog("disconnect");
  }

  function runTest({ onError }: { onError?: () => void } = {}) {
    setDialog("test");
    test.mutate([], {
      onError: () => {
        toast.error("Could not run the test", TRY_AGAIN);
        onError?.();
      },
    });
  }

  function closeTest() {
    // Detaches the running request: its late response is ignored.
    test.reset();
    close();
  }

  return (
    <DefaultSelectRow
      label="File storage"
      description={FEATURE_DESCRIPTIONS.fileStorage}
      options={STORAGE_OPTIONS}
      stored={isPending ? undefined : config || isOwnPicked ? "own" : "service"}
      disabled={!canEdit || isPending}
      onChange={(choice) => (choice === "own" ? setOwnPicked(true) : leaveOwnBucket())}
    >
      {fileStorageLock && <p className="text-body-sm text-ink-muted">{fileStorageLock}</p>}
      {config && (
        <BucketPanel status={config.status === "error" ? "error" : "connected"}>
          <dl className="flex flex-col gap-2 text-body-sm">
            <ByoS3DetailRow label="Bucket" value={`${bucket} (${config.region})`} />
            <ByoS3DetailRow label="Role ARN" value={config.roleArn ?? ""} />
            <ByoS3DetailRow label="Last validated" value={formatUtcDateTime(config.lastValidatedAt)} />
          </dl>
          {canEdit && (
            <div className="flex gap-2">
              <Button variant="outline" size="sm" onClick={() => runTest({ onError: close })}>
                Test connection
              </Button>
              <Button variant="outline" size="sm" onClick={() => setDialog("wizard")}>
                Edit
              </Button>
            </div>
          )}
        </BucketPanel>
      )}
      {!config && isOwnPicked && canEdit && (
        <BucketPanel status="none">
          <p className="flex gap-2 text-body-sm text-ink-muted">
            <TriangleAlert size={14} className="mt-0.5 shrink-0 text-warning" />
            Files are stored in Tessavon storage until your bucket is connected.
          </p>
          <Button size="sm" className="self-start" onClick={() => setDialog("wizard")}>
            Connect your own S3 bucket
          </Button>
        </BucketPanel>
      )}
      {dialog === "wizard" && (
        <ByoS3Wizard slug={slug} config={config} onDisconnect={leaveOwnBucket} onClose={close} />
      )}
      {dialog === "test" && (
        <ByoS3TestDialog
          bucket={bucket}
          result={test.isError ? NO_RESULT : test.data}
          onRetry={() => runTest()}
          onClose={closeTest}
        />
      )}
      {dialog === "disconnect" && <ByoS3DisconnectDialog slug={slug} bucket={bucket} onClose={close} />}
    </DefaultSelectRow>
  );
}

function BucketPanel({ status, children }: { status: keyof typeof STATUSES; children: ReactNode }) {
  const { icon, label } = STATUSES[status];
  return (
    <section aria-label="Custom S3 bucket" className="mt-3 flex flex-col gap-3 border-t border-line pt-4">
      <div className="flex items-center justify-between gap-4">
        <h3 className="font-medium">Custom S3 bucket</h3>
        <p className="flex items-center gap-1.5 text-body-sm text-ink-muted">
          {icon}
          {label}
        </p>
      </div>
      {children}
    </section>
  );
}

function ByoS3DetailRow({ label, value }: { label: string; value: string }) {
  return (
    <div className="flex justify-between gap-6">
      <dt className="shrink-0 text-ink-muted">{label}</dt>
      <dd className="truncate" title={value}>
        {value}
      </dd>
    </div>
  );
}

interface ByoS3TestDialogProps {
  bucket: string;
  /** Undefined while the test runs. */
  result: ByoS3TestResult | undefined;
  onRetry: () => void;
  onClose: () => void;
}

function ByoS3TestDialog({ bucket, result, onRetry, onClose }: ByoS3TestDialogProps) {
  if (result?.ok) {
    return (
      <PortalDialog title={CHECK_TITLES.connected} onClose={onClose}>
        <ByoS3ConnectedMessage bucket={bucket} result={result} />
        <DialogFooter>
          <Button onClick={onClose}>Done</Button>
        </DialogFooter>
      </PortalDialog>
    );
  }
  return (
    <PortalDialog
      title={result ? CHECK_TITLES.failed : CHECK_TITLES.testing}
      description={
        <p>
          Writing a test file to <Emphasis>{bucket}</Emphasis>, reading it back, and removing it. This takes a
          few seconds.
        </p>
      }
      onClose={onClose}
    >
      <ByoS3TestStages result={result} />
      <DialogFooter>
        <Button variant="outline" disabled={!result} onClick={onClose}>
          Back
        </Button>
        <Button loading={!result} onClick={onRetry}>
          {result ? "Retry" : "Connecting…"}
        </Button>
      </DialogFooter>
    </PortalDialog>
  );
}

function ByoS3DisconnectDialog({
  slug,
  bucket,
  onClose,
}: {
  slug: string;
  bucket: string;
  onClose: () => void;
}) {
  const disconnect = useDisconnectByoS3(slug);
  const confirm = () =>
    disconnect.mutateAsync([]).then(
      () => {
        toast.info("S3 bucket disconnected", "New content will use Tessavon storage.");
        onClose();
      },
      () => toast.error("Could not disconnect", TRY_AGAIN),
    );
  return (
    <ConfirmRequestDialog
      title="Disconnect S3 bucket"
      confirmLabel="Disconnect"
      onConfirm={confirm}
      onClose={onClose}
    >
      <p>
        Are you sure you want to disconnect your S3 bucket <Emphasis>{bucket}</Emphasis>? This means buffered
        content will now use Tessavon's ephemeral storage instead of your infrastructure.
      </p>
      <p>Note: This does not remove the IAM role from AWS.</p>
    </ConfirmRequestDialog>
  );
}
