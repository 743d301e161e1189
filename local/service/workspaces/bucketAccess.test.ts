import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { checkBucket, policiesFor } from "./bucketAccess";

const config = { bucket: "films", region: "eu-west-1", pathPrefix: "/cache/", roleArn: "the role" };
const right = { ...policiesFor("our-id", config), region: config.region };
const edited = (policy: "trustPolicy" | "permissionsPolicy", from: string, to: string) => ({
  [policy]: right[policy].replace(from, to),
});

it.each<[mistake: string, pasted: Partial<typeof right>, failsAt: string | undefined]>([
  ["none", {}, undefined],
  ["another workspace's External ID", edited("trustPolicy", "our-id", "their-id"), "reach"],
  ["another account is trusted", edited("trustPolicy", right.tessavonAccountId, "000000000000"), "reach"],
  ["a bucket in another region", { region: "us-east-1" }, "reach"],
  ["no permissions", { permissionsPolicy: "" }, "reach"],
  ["no External ID", edited("trustPolicy", '"Condition"', '"Comment"'), "external_id"],
  ["permissions for another prefix", edited("permissionsPolicy", "films/cache/*", "films/other/*"), "write"],
  ["no bucket policy", { bucketPolicy: "" }, "read"],
  ["no permission to delete", edited("permissionsPolicy", "s3:DeleteObject", "s3:Other"), "delete"],
])("finds the mistake: %s", async (_mistake, pasted, failsAt) => {
  const folder = await mkdtemp(join(tmpdir(), "bucket-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const account = { name: "any", ...right, ...pasted };
  const cloud = {
    roleByArn: () => account,
    bucketByName: () => ({ ...account, policy: account.bucketPolicy, cors: "" }),
  };

  const { ok, stages } = await checkBucket({ config, externalId: "our-id", cloud, folder });
  expect([ok, stages.find(({ status }) => status === "failed")?.key]).toEqual([!failsAt, failsAt]);
  expect(await readdir(folder)).toEqual([]);
});
