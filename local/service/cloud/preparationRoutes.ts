/*
 * Lets people start, list and drop the prepared copies of their cloud files. Starting goes over
 * the event channel, since a preparation reports back through events, while listing and dropping
 * are HTTP routes. Each takes the person from the connection or the request and hands the id to
 * `preparations`, which does the work.
 */
import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import type { CustomerBucket } from "../media/localFiles";
import type { Service } from "../service";
import { organizationOf } from "../workspaces/organizationGuard";
import { ProviderInput } from "./providers";

const Mode = z.enum(["s3", "mediapackage"]);
const ListInput = z.object({ damType: ProviderInput, mode: Mode });
const CopyInput = z.object({ damType: ProviderInput, assetId: z.string() });

type PreparationRoutesDeps = Pick<Service, "sessions" | "storage" | "cloud" | "channel"> & {
  /** The bucket of an organisation that this person may present for. */
  customerBucketOf(userId: string, organizationId: string): CustomerBucket | undefined;
};

export function preparationRoutes(app: FastifyInstance, deps: PreparationRoutesDeps) {
  const { sessions, storage, channel, customerBucketOf } = deps;
  const { preparations } = deps.cloud;

  channel.on("dam-file-prepare", async ({ caller }, request) => {
    const provider = ProviderInput.safeParse(request.damType).data;
    // An unknown provider or a caller who isn't a user is passed over without an answer.
    if (!provider || caller.kind !== "user") return;
    const { assetId, organizationId } = request;
    try {
      // Called for its failure alone. If it throws, the person gets the message as an event and
      // nothing is started.
      storage.use(caller.id, provider);
    } catch (error) {
      const { message } = error as Error;
      return channel.sendTo(caller.id, "dam-prepare-error", { assetId, damType: provider, error: message });
    }
    // Without an organisation, or if the person may not present for it, this is undefined and the
    // preparation starts without a customer's bucket.
    const bucket = organizationId ? customerBucketOf(caller.id, organizationId) : undefined;
    await preparations.start(caller.id, provider, request, bucket);
  });

  app.get("/api/v1/dam/prepared-files", async (request) => {
    const { id } = requireUser(sessions, request);
    const { damType, mode } = readInput(ListInput, request.query);
    // The copies lie here: they stay presentable while the provider's own session has run out.
    const { authenticated } = storage.statusOf(id, damType);
    // Somebody who isn't connected gets an empty list and no error.
    return { data: authenticated ? preparations.list(id, organizationOf(request), damType, mode) : [] };
  });

  app.delete("/api/v1/dam/cache/:damType/:assetId", async (request) => {
    const { id } = requireUser(sessions, request);
    const { damType, assetId } = readInput(CopyInput, request.params);
    // Without a mode, the copies of both modes are dropped, along with preparations still running.
    const { mode } = readInput(z.object({ mode: Mode.optional() }), request.query);
    await preparations.drop(id, damType, assetId, mode);
    return { success: true };
  });
}
