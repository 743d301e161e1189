import type { FastifyInstance } from "fastify";
import { z } from "zod";
import type { ByoS3Config, ByoS3ConfigRecord } from "../../../web/api/workspacesApi";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import type { Service } from "../service";
import { BucketName } from "../vendors/cloudConsole";
import { checkBucket, externalIdOf, policiesFor } from "./bucketAccess";
import { type Portal, WORKSPACE_API } from "./portal";
import type { Workspace } from "./workspaces";

const SetupInput = z.strictObject({
  bucket: BucketName,
  region: z.string().min(1).max(50),
  // Becomes a folder on this machine: no segment may start with a dot.
  pathPrefix: z
    .string()
    .max(200)
    .regex(/^(?!.*(^|\/)\.)[\w./-]*$/, "Use letters, digits, hyphens and slashes.")
    .optional(),
});
const ConfigInput = SetupInput.extend({ roleArn: z.string().max(2048) });

interface OwnBucketRouteDeps extends Pick<Service, "workspaces" | "ownBuckets" | "cloudAccount"> {
  portal: Portal;
}

export function ownBucketRoutes(
  app: FastifyInstance,
  { workspaces, ownBuckets, portal, cloudAccount: cloud }: OwnBucketRouteDeps,
) {
  const BYOS3 = `${WORKSPACE_API}/byos3`;
  const check = ({ id }: Workspace, config: ByoS3Config) =>
    checkBucket({ config, cloud, externalId: externalIdOf(id), folder: ownBuckets.folderOf(config) });
  const validatedNow = () => ({ status: "connected" as const, lastValidatedAt: new Date().toISOString() });

  app.get(BYOS3, async (request): Promise<ByoS3ConfigRecord> => {
    return portal(request, "storage:read").workspace.ownBucket ?? { status: "not_configured" };
  });

  app.post(`${BYOS3}/setup`, async (request) => {
    const { workspace } = portal(request, "storage:manage");
    return policiesFor(externalIdOf(workspace.id), readInput(SetupInput, request.body));
  });

  app.put(BYOS3, async (request): Promise<ByoS3ConfigRecord> => {
    const caller = portal(request, "storage:manage");
    const config = readInput(ConfigInput, request.body);
    const result = await check(caller.workspace, config);
    if (!result.ok) throw new Refusal(422, "byos3_check_failed", "The bucket failed a check.", { result });
    // Read again: the workspace may have changed during the check.
    const { workspace, commit } = portal(request, "storage:manage");
    const ownBucket = { ...config, ...validatedNow() };
    commit({ ...workspace, ownBucket }, "storage.bucket_connected", config.bucket);
    return ownBucket;
  });

  app.post(`${BYOS3}/test`, async (request) => {
    const { workspace, audit } = portal(request, "storage:manage");
    const tested = workspace.ownBucket;
    if (!tested) throw notFound("No bucket is connected.");
    const result = await check(workspace, tested);
    const latest = workspaces.byId(workspace.id);
    if (latest?.ownBucket === tested) {
      workspaces.save({
        ...latest,
        ownBucket: { ...tested, ...(result.ok ? validatedNow() : { status: "error" }) },
      });
    }
    audit("storage.bucket_tested", `${tested.bucket}; ${result.ok ? "passed" : "failed"}`);
    return result;
  });

  app.delete(BYOS3, async (request) => {
    const { workspace, commit } = portal(request, "storage:manage");
    commit(
      { ...workspace, ownBucket: undefined },
      "storage.bucket_disconnected",
      workspace.ownBucket?.bucket,
    );
    return { success: true };
  });
}
