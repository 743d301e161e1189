import { type ComponentProps, type ReactNode, useState } from "react";
import { useSetupByoS3 } from "../../account/workspaceQueries";
import { isApiError } from "../../api/errors";
import type { ByoS3ConfigRecord, ByoS3SetupResult, ByoS3TestResult } from "../../api/workspacesApi";
import { Button } from "../../ui/Button";
import { DialogFooter } from "../../ui/Dialog";
import { Input } from "../../ui/Input";
import { Field, useSettled } from "../common/fields";
import { CopyField, Emphasis, NumberedSteps, StepHeading } from "../common/instructions";
import { PortalDialog } from "../common/PortalDialog";
import { reportFailure } from "../common/reportFailure";
import { AwsRegionPicker } from "./AwsRegionPicker";
import { useSaveByoS3Config } from "./byoS3Queries";
import { ByoS3ConnectedMessage, ByoS3TestStages, CHECK_TITLES } from "./connectionCheck";
import { uploadStatusOf } from "./tryBucketUpload";

const IAM_ROLE_ARN_PATTERN = /^arn:aws:iam::\d{12}:role\/.+/;
const TITLE = "Connect your own S3 bucket";
const WIDE = "max-w-4xl";

type Step =
  | { name: "intro" | "bucket" }
  | { name: "connected"; result: ByoS3TestResult }
  | { name: "role" | "permissions" | "playback" | "testing"; policies: ByoS3SetupResult }
  | { name: "failed"; policies: ByoS3SetupResult; result: ByoS3TestResult };

type Fields = Record<"bucket" | "region" | "pathPrefix" | "roleArn", string>;

interface ByoS3WizardProps {
  slug: string;
  /** The connected bucket, when it is edited. */
  config: ByoS3ConfigRecord | undefined;
  onDisconnect: () => void;
  onClose: () => void;
}

/** Nothing is stored until the last step's request has passed every check of the service. */
export function ByoS3Wizard({ slug, config, onDisconnect, onClose }: ByoS3WizardProps) {
  const setup = useSetupByoS3(slug);
  const save = useSaveByoS3Config(slug);
  const [step, setStep] = useState<Step>({ name: config ? "bucket" : "intro" });
  const [fields, setFields] = useState<Fields>({
    bucket: config?.bucket ?? "",
    region: config?.region ?? "",
    pathPrefix: config?.pathPrefix ?? "",
    roleArn: config?.roleArn ?? "",
  });
  const [isFilled, setFilled] = useState(false);
  const change = (changes: Partial<Fields>) => {
    setFilled(true);
    setFields({ ...fields, ...changes });
  };
  const bucket = fields.bucket.trim();
  const roleArn = fields.roleArn.trim();
  const location = { bucket, region: fields.region, pathPrefix: fields.pathPrefix.trim() || undefined };

  const generatePolicies = () =>
    setup.mutate([location], {
      onSuccess: (policies) => setStep({ name: "role", policies }),
      onError: reportFailure("Could not start setup"),
    });

  function finish(policies: ByoS3SetupResult) {
    setStep({ name: "testing", policies });
    save.mutateAsync([{ ...location, roleArn }]).then(
      (result) => setStep(result.ok ? { name: "connected", result } : { name: "failed", policies, result }),
      (error) => {
        const result = isApiError(error) && (error.response?.data?.result as ByoS3TestResult | undefined);
        if (result) return setStep({ name: "failed", policies, result });
        reportFailure("Could not save configuration")(error);
        setStep({ name: "permissions", policies });
      },
    );
  }

  const back = (to: Step) => (
    <Button variant="outline" onClick={() => setStep(to)}>
      Back
    </Button>
  );

  switch (step.name) {
    case "intro":
      return (
        <PortalDialog title={TITLE} onClose={onClose}>
          <Introduction />
          <DialogFooter>
            <Button variant="outline" onClick={onClose}>
              Cancel
            </Button>
            <Button onClick={() => setStep({ name: "bucket" })}>Get started</Button>
          </DialogFooter>
        </PortalDialog>
      );
    case "bucket":
      return (
        <PortalDialog title={TITLE} isFilled={isFilled} onClose={onClose}>
          <BucketStep fields={fields} onChange={change} />
          <DialogFooter>
            {config ? (
              <>
                <Button variant="ghost" className="text-danger sm:mr-auto sm:-ml-4" onClick={onDisconnect}>
                  Disconnect
                </Button>
                <Button variant="outline" onClick={onClose}>
                  Close
                </Button>
              </>
            ) : (
              back({ name: "intro" })
            )}
            <Button loading={setup.isPending} disabled={!bucket || !fields.region} onClick={generatePolicies}>
              Next
            </Button>
          </DialogFooter>
        </PortalDialog>
      );
    case "role":
      return (
        <PortalDialog title={TITLE} className={WIDE} isFilled={isFilled} onClose={onClose}>
          <RoleStep policies={step.policies} fields={fields} onChange={change} />
          <DialogFooter>
            {back({ name: "bucket" })}
            <Button
              disabled={!IAM_ROLE_ARN_PATTERN.test(roleArn)}
              onClick={() => setStep({ ...step, name: "permissions" })}
            >
              Next
            </Button>
          </DialogFooter>
        </PortalDialog>
      );
    case "permissions":
      return (
        <PortalDialog title={TITLE} className={WIDE} isFilled={isFilled} onClose={onClose}>
          <PermissionsStep {...step.policies} />
          <DialogFooter>
            {back({ ...step, name: "role" })}
            <Button onClick={() => setStep({ ...step, name: "playback" })}>Next</Button>
          </DialogFooter>
        </PortalDialog>
      );
    case "playback":
      return (
        <PortalDialog title={TITLE} className={WIDE} isFilled={isFilled} onClose={onClose}>
          <PlaybackStep {...step.policies} />
          <DialogFooter>
            {back({ ...step, name: "permissions" })}
            <Button onClick={() => finish(step.policies)}>Finish and test connection</Button>
          </DialogFooter>
        </PortalDialog>
      );
    case "testing":
    case "failed": {
      const isSaved = step.name === "failed" && uploadStatusOf(step.result) === "failed";
      return (
        <PortalDialog
          title={CHECK_TITLES[step.name]}
          description={!isSaved && "This takes a few seconds. Nothing is saved until every check passes."}
          isFilled={isFilled}
          onClose={onClose}
        >
          <ByoS3TestStages result={step.name === "failed" ? step.result : undefined} />
          {step.name === "failed" && (
            <DialogFooter>
              {back({ name: isSaved ? "playback" : "role", policies: step.policies })}
              <Button onClick={() => finish(step.policies)}>Retry</Button>
            </DialogFooter>
          )}
        </PortalDialog>
      );
    }
    case "connected":
      return (
        <PortalDialog title={CHECK_TITLES.connected} onClose={onClose}>
          <ByoS3ConnectedMessage bucket={bucket} result={step.result} />
          <DialogFooter>
            <Button onClick={onClose}>Done</Button>
          </DialogFooter>
        </PortalDialog>
      );
  }
}

function Introduction() {
  return (
    <div className="flex flex-col gap-3 text-ink-muted">
      <p>
        By default, Quorvane uses Tessavon’s secure S3 to cache content. You can connect your own AWS S3
        bucket to keep all caching in your infrastructure, including your encryption, your region, your access
        policies, and your lifecycle rules.
      </p>
      <p>
        Add a lifecycle rule that deletes objects after some days: films leave the lists after 24 hours, but
        those of people who don’t come back stay in the bucket.
      </p>
      <p>
        You will need an existing S3 bucket, as well as permission to create IAM roles and policies in your
        AWS account.
      </p>
      <p>
        Then create an IAM role that grants Tessavon scoped access to a single bucket. Tessavon will use an
        external ID unique to your organization. No AWS keys are shared with or stored by Tessavon, and access
        is limited to the bucket you designate. Nothing else in your account is reachable.
      </p>
      <p>
        <Emphasis>Estimated setup time: 10 min</Emphasis>
      </p>
    </div>
  );
}

interface FormStepProps {
  fields: Fields;
  onChange: (changes: Partial<Fields>) => void;
}

const textInput = (name: keyof Fields, { fields, onChange }: FormStepProps) => ({
  value: fields[name],
  onChange: (event: { target: HTMLInputElement }) => onChange({ [name]: event.target.value }),
  autoCapitalize: "none",
  spellCheck: false,
});

function BucketStep(form: FormStepProps) {
  return (
    <>
      <StepHeading title="Step 1 of 4: Enter bucket details">
        <p>Enter your S3 bucket information. We'll use this to generate the policies in the next steps.</p>
      </StepHeading>
      <div className="-mb-3">
        <Field label="Bucket name">
          {(control) => <Input {...control} {...textInput("bucket", form)} autoFocus placeholder="Name" />}
        </Field>
        <Field label="Region">
          {({ id }) => (
            <AwsRegionPicker
              id={id}
              value={form.fields.region}
              onChange={(region) => form.onChange({ region })}
            />
          )}
        </Field>
        <Field label="Path prefix (optional)">
          {(control) => (
            <Input {...control} {...textInput("pathPrefix", form)} placeholder="(e.g. /tessavon)" />
          )}
        </Field>
      </div>
    </>
  );
}

function RoleStep({ policies, ...form }: FormStepProps & { policies: ByoS3SetupResult }) {
  const roleArn = useSettled(form.fields.roleArn.trim());
  const isMalformed = roleArn !== "" && !IAM_ROLE_ARN_PATTERN.test(roleArn);
  return (
    <ConsoleStep
      title="Step 2 of 4: Create IAM role for Tessavon"
      text="This role lets Tessavon add content to your protected storage. Its trust policy names Tessavon's AWS account and requires an External ID unique to your organization."
      steps={[
        "In the AWS console, go to *IAM → Roles → Create role*",
        "Select *Custom trust policy* and replace the contents with the policy on the right",
        "Name the role *TessavonQuorvaneAccess → Create*",
        "Paste the role’s *ARN* (Amazon Resource Name) on the right",
      ]}
    >
      <CopyField label="Tessavon account ID" value={policies.tessavonAccountId} />
      <CopyField label="External ID" value={policies.externalId} />
      <PolicyCopyField label="Trust policy" value={policies.trustPolicy} />
      <Field
        label="Role ARN"
        error={isMalformed ? "Enter the whole ARN, like arn:aws:iam::123456789012:role/Name." : null}
      >
        {(control) => (
          <Input
            {...control}
            {...textInput("roleArn", form)}
            placeholder="arn:aws:iam::123456789012:role/TessavonQuorvaneAccess"
          />
        )}
      </Field>
    </ConsoleStep>
  );
}

function PermissionsStep({ permissionsPolicy }: ByoS3SetupResult) {
  return (
    <ConsoleStep
      title="Step 3 of 4: Grant access to your bucket"
      text="Now create a permissions policy and attach it to the role you just created. This is scoped to this bucket only — Tessavon won’t have access to any other bucket in your account."
      steps={[
        "In the AWS console, go to *IAM → Policies → Create policy → JSON*",
        "Paste in the permissions policy on the right, name it *TessavonQuorvaneBucketAccess → Create*",
        "Open the role you just created → *Add permissions → Attach policies → select it → Add*",
      ]}
    >
      <PolicyCopyField label="Permissions policy" value={permissionsPolicy} lines={12} />
    </ConsoleStep>
  );
}

/** Pages upload to the bucket themselves, and a new one refuses them. */
const corsConfiguration = () =>
  JSON.stringify(
    [
      {
        AllowedOrigins: [window.location.origin],
        AllowedMethods: ["PUT"],
        AllowedHeaders: ["content-type", "cache-control"],
        MaxAgeSeconds: 3600,
      },
    ],
    null,
    2,
  );

function PlaybackStep({ bucketPolicy }: ByoS3SetupResult) {
  return (
    <ConsoleStep
      title="Step 4 of 4: Allow playback"
      text="Finally, attach this bucket policy so viewers can play content back through Tessavon's CDN. It grants read access to Tessavon's CloudFront distribution only — nothing else can read your bucket through it."
      steps={[
        "In the AWS console, open your *S3 bucket → Permissions*",
        "Under *Bucket policy*, choose *Edit*",
        "Paste in the bucket policy on the right → *Save changes*",
        "Under *Cross-origin resource sharing (CORS)*, choose *Edit*, and paste in the CORS configuration → *Save changes*. Without it, presenters can't upload.",
      ]}
    >
      <PolicyCopyField label="Bucket policy" value={bucketPolicy} lines={12} />
      <PolicyCopyField label="CORS configuration" value={corsConfiguration()} />
    </ConsoleStep>
  );
}

interface ConsoleStepProps {
  title: string;
  text: string;
  steps: readonly string[];
  /** The texts to copy. */
  children: ReactNode;
}

function ConsoleStep({ title, text, steps, children }: ConsoleStepProps) {
  return (
    <div className="grid grid-cols-1 gap-x-8 gap-y-5 md:grid-cols-[5fr_6fr]">
      <div className="flex flex-col gap-5">
        <StepHeading title={title}>
          <p>{text}</p>
        </StepHeading>
        <AwsConsoleSteps steps={steps} />
      </div>
      <div className="flex min-w-0 flex-col gap-3">{children}</div>
    </div>
  );
}

/** What to do in the AWS console. The words between asterisks are emphasised. */
function AwsConsoleSteps({ steps }: { steps: readonly string[] }) {
  return (
    <NumberedSteps>
      {steps.map((line) => (
        <li key={line}>
          {line.split("*").map((part, index) => (index % 2 ? <Emphasis key={part}>{part}</Emphasis> : part))}
        </li>
      ))}
    </NumberedSteps>
  );
}

function PolicyCopyField({ lines = 8, ...field }: ComponentProps<typeof CopyField>) {
  return <CopyField lines={lines} {...field} />;
}
