import { Check, Circle, CircleCheck, X } from "lucide-react";
import { useEffect, useState } from "react";
import type { ByoS3TestResult } from "../../api/workspacesApi";
import { Spinner } from "../../ui/Spinner";
import { CheckIssuePanel, Emphasis } from "../common/instructions";
import { UPLOAD_STAGE, uploadStatusOf } from "./tryBucketUpload";

// How a check of the bucket is shown, in the wizard and in the test dialog.

const BYO_S3_TEST_STAGES = [
  { key: "reach", label: "Assume the role and reach the bucket" },
  { key: "external_id", label: "Confirm the role requires the External ID" },
  { key: "write", label: "Write a test object" },
  { key: "read", label: "Read the test object back" },
  { key: "delete", label: "Delete the test object" },
];
/** Tried last, by this page, and shown only if it failed. */
const UPLOAD_FAILED_STAGE = { key: UPLOAD_STAGE, label: "Upload from this browser" };
const BYO_S3_STAGE_STEP_MS = 800;

const STAGE_ICONS = {
  done: <Check size={16} className="text-success" />,
  running: <Spinner size={16} aria-hidden />,
  failed: <X size={16} className="text-danger" />,
  pending: <Circle size={14} className="text-ink-disabled" />,
};
type StageState = keyof typeof STAGE_ICONS;

export const CHECK_TITLES = {
  testing: "Testing connection",
  failed: "S3 connection failed",
  connected: "S3 bucket connected",
};

/** Without a result the check is running. */
export function ByoS3TestStages({ result }: { result?: ByoS3TestResult }) {
  if (!result) return <RunningStages />;
  const stateOf = (key: string): StageState => {
    const status = result.stages.find((stage) => stage.key === key)?.status;
    if (status === "ok") return "done";
    return status === "failed" ? "failed" : "pending";
  };
  return (
    <>
      <StageList stateOf={stateOf} withUpload={uploadStatusOf(result) === "failed"} />
      {result.failure && <CheckIssuePanel {...result.failure} />}
    </>
  );
}

/** The service reports no progress, so the list advances by the clock and waits at its last stage. */
function RunningStages() {
  const [current, setCurrent] = useState(0);
  useEffect(() => {
    const last = BYO_S3_TEST_STAGES.length - 1;
    const timer = setInterval(() => setCurrent((stage) => Math.min(stage + 1, last)), BYO_S3_STAGE_STEP_MS);
    return () => clearInterval(timer);
  }, []);
  const stateOf = (_key: string, index: number): StageState => {
    if (index < current) return "done";
    return index === current ? "running" : "pending";
  };
  return <StageList stateOf={stateOf} />;
}

interface StageListProps {
  stateOf: (key: string, index: number) => StageState;
  withUpload?: boolean;
}

function StageList({ stateOf, withUpload = false }: StageListProps) {
  const stages = withUpload ? [...BYO_S3_TEST_STAGES, UPLOAD_FAILED_STAGE] : BYO_S3_TEST_STAGES;
  return (
    <ol className="flex flex-col gap-3">
      {stages.map(({ key, label }, index) => {
        const state = stateOf(key, index);
        return (
          <li key={key} className={`flex items-center gap-3 ${state === "pending" ? "text-ink-muted" : ""}`}>
            <span role="img" aria-label={state} className="grid size-4 shrink-0 place-items-center">
              {STAGE_ICONS[state]}
            </span>
            {label}
          </li>
        );
      })}
    </ol>
  );
}

export function ByoS3ConnectedMessage({ bucket, result }: { bucket: string; result: ByoS3TestResult }) {
  return (
    <div className="flex gap-3">
      <CircleCheck size={20} strokeWidth={1.75} className="shrink-0 text-success" aria-hidden />
      <div className="flex min-w-0 flex-col gap-2 text-ink-muted wrap-anywhere">
        <p>
          Your S3 bucket <Emphasis>{bucket}</Emphasis> is now connected!
        </p>
        <p>
          Quorvane will run all future content through your S3 bucket. Current sessions will continue using
          Tessavon ephemeral storage until each host reloads.
        </p>
        {uploadStatusOf(result) !== "ok" && (
          <p>An upload couldn't be tried from here. Buffer a short film to see that it works.</p>
        )}
      </div>
    </div>
  );
}
