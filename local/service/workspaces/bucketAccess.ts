import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type {
  ByoS3Config,
  ByoS3Setup,
  ByoS3SetupResult,
  ByoS3TestResult,
} from "../../../web/api/workspacesApi";
import { fingerprint, newToken } from "../core/secrets";
import type { CloudAccount } from "../vendors/cloudConsole";
import { policyAllows } from "../vendors/cloudPolicy";

// The access that the service asks of a customer's cloud account, and the check that it has it.

const ACCOUNT_ID = "210987654321";
const SERVICE_PRINCIPAL = `arn:aws:iam::${ACCOUNT_ID}:root`;
const CDN_PRINCIPAL = "cloudfront.amazonaws.com";
const CDN_CONDITION = { "AWS:SourceArn": `arn:aws:cloudfront::${ACCOUNT_ID}:distribution/LOCAL` };
const STAGES = ["reach", "external_id", "write", "read", "delete"] as const;

export const externalIdOf = (workspaceId: string) => fingerprint(`external-id/${workspaceId}`).slice(0, 32);

const bucketArn = ({ bucket }: ByoS3Setup) => `arn:aws:s3:::${bucket}`;
const objectArn = (setup: ByoS3Setup, key: string) =>
  [bucketArn(setup), ...(setup.pathPrefix ?? "").split("/"), key].filter(Boolean).join("/");

export function policiesFor(externalId: string, setup: ByoS3Setup): ByoS3SetupResult {
  const policy = (...statements: object[]) =>
    JSON.stringify(
      { Version: "2012-10-17", Statement: statements.map((one) => ({ Effect: "Allow", ...one })) },
      null,
      2,
    );
  return {
    tessavonAccountId: ACCOUNT_ID,
    externalId,
    trustPolicy: policy({
      Principal: { AWS: SERVICE_PRINCIPAL },
      Action: "sts:AssumeRole",
      Condition: { StringEquals: { "sts:ExternalId": externalId } },
    }),
    permissionsPolicy: policy(
      { Action: "s3:ListBucket", Resource: bucketArn(setup) },
      { Action: ["s3:PutObject", "s3:GetObject", "s3:DeleteObject"], Resource: objectArn(setup, "*") },
    ),
    bucketPolicy: policy({
      Principal: { Service: CDN_PRINCIPAL },
      Action: "s3:GetObject",
      Resource: objectArn(setup, "*"),
      Condition: { StringEquals: CDN_CONDITION },
    }),
  };
}

class CheckFailure extends Error {
  constructor(
    detail: string,
    readonly hint?: string,
  ) {
    super(detail);
  }
}

const FAILURE_TITLES: Record<(typeof STAGES)[number], string> = {
  reach: "Could not reach the bucket",
  external_id: "The role does not require the External ID",
  write: "Could not write to the bucket",
  read: "Could not read from the bucket",
  delete: "Could not delete from the bucket",
};

interface BucketCheck {
  config: ByoS3Config;
  externalId: string;
  cloud: Pick<CloudAccount, "bucketByName" | "roleByArn">;
  /** Where the bucket's objects lie. */
  folder: string;
}

/** Runs the stages in order and stops at the first that fails. */
export async function checkBucket({
  config,
  externalId,
  cloud,
  folder,
}: BucketCheck): Promise<ByoS3TestResult> {
  const role = cloud.roleByArn(config.roleArn);
  const bucket = cloud.bucketByName(config.bucket);
  const key = `connection-test-${newToken()}`;
  const file = join(folder, key);

  const ensure = (holds: unknown, detail: string, hint: string) => {
    if (!holds) throw new CheckFailure(detail, hint);
  };
  const mayAssume = (context: Record<string, string>) =>
    policyAllows(role?.trustPolicy, { principal: SERVICE_PRINCIPAL, action: "sts:AssumeRole", context });
  const ensurePermission = (action: string, resource = objectArn(config, key)) =>
    ensure(
      policyAllows(role?.permissionsPolicy, { action, resource }),
      `The role is denied ${action}.`,
      "Attach the permissions policy of step 3 to the role.",
    );

  const stages: Record<(typeof STAGES)[number], () => Promise<void> | void> = {
    reach() {
      ensure(role, "There is no role with this ARN.", "Copy the role's ARN again.");
      ensure(
        mayAssume({ "sts:ExternalId": externalId }),
        "The role does not trust Tessavon with this External ID.",
        "Replace the role's trust policy with the one of step 2.",
      );
      ensure(
        bucket?.region === config.region,
        `There is no bucket ${config.bucket} in ${config.region}.`,
        "Check the name and the region in step 1.",
      );
      ensurePermission("s3:ListBucket", bucketArn(config));
    },
    external_id: () =>
      ensure(
        !mayAssume({}) && !mayAssume({ "sts:ExternalId": externalIdOf("another workspace") }),
        "Another Tessavon customer could use this role.",
        "Replace the role's trust policy with the one of step 2.",
      ),
    async write() {
      ensurePermission("s3:PutObject");
      await mkdir(folder, { recursive: true });
      await writeFile(file, key);
    },
    async read() {
      ensurePermission("s3:GetObject");
      ensure((await readFile(file, "utf8")) === key, "The object came back changed.", "Try again.");
      const fromCdn = {
        principal: CDN_PRINCIPAL,
        action: "s3:GetObject",
        resource: objectArn(config, key),
        context: CDN_CONDITION,
      };
      ensure(
        policyAllows(bucket?.policy, fromCdn),
        "Tessavon's CDN is denied s3:GetObject.",
        "Paste the bucket policy of step 4.",
      );
    },
    async delete() {
      ensurePermission("s3:DeleteObject");
      await rm(file);
    },
  };

  const report = STAGES.map((stage) => ({ key: stage, status: "pending" }));
  for (const stage of report) {
    try {
      await stages[stage.key]();
      stage.status = "ok";
    } catch (error) {
      stage.status = "failed";
      await rm(file, { force: true }).catch(() => {});
      const { message: detail, hint } = error as CheckFailure;
      return { ok: false, stages: report, failure: { title: FAILURE_TITLES[stage.key], detail, hint } };
    }
  }
  return { ok: true, stages: report };
}
