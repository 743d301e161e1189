import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import type { CustomerBucket } from "../media/localFiles";
import type { Sessions } from "../people/sessions";
import type { Uploads } from "./uploads";

// The id becomes a folder name.
const AssetInput = z.object({ assetId: z.string().regex(/^[\w-]{1,100}$/) });
const Index = z.int().nonnegative();
const FileFacts = { fileName: z.string().min(1), fileSize: z.number().nonnegative() };

const NamesInput = z.object({ names: z.array(z.string()).max(500) });
const PlanInput = z.object({
  ...FileFacts,
  segmentDurations: z.array(z.number().positive().max(86_400)).min(1).max(100_000),
  firstStartTime: z.number().min(0).max(86_400),
  pdtAnchorEpochMs: z.number().min(0).max(1e14),
});
const ConfirmInput = z.object({
  segments: z.array(z.object({ index: Index, durationSec: z.number(), bytes: Index })),
  anchor: Index.optional(),
});
const CompleteInput = z.object({ ...FileFacts, duration: z.number().nonnegative() });
const EncryptInput = z.object({ keys: z.array(z.string()).max(50) });
const CancelInput = z.object({ s3Key: z.string().nullish(), fileName: z.string().nullish() });

interface UploadRoutesDeps {
  sessions: Sessions;
  uploads: Uploads;
  customerBucketOf(workspaceId: string): CustomerBucket | undefined;
}

export function uploadRoutes(
  app: FastifyInstance,
  { sessions, uploads, customerBucketOf }: UploadRoutesDeps,
) {
  const assetOf = (request: FastifyRequest) => ({
    ownerId: requireUser(sessions, request).id,
    ...readInput(AssetInput, request.body ?? request.query),
  });
  /** For the requests that can be an upload's first. The organisation guard has checked the membership. */
  const begin = (request: FastifyRequest) => {
    const asset = assetOf(request);
    uploads.begin(asset, customerBucketOf(String(request.headers["x-organization-id"])));
    return asset;
  };

  app.post("/api/v1/dam/hls/batch-presigned-urls", async (request) => ({
    urls: await uploads.presign(begin(request), readInput(NamesInput, request.body).names),
  }));
  app.post("/api/v1/dam/hls/plan", async (request) =>
    uploads.plan(begin(request), readInput(PlanInput, request.body)),
  );
  app.post("/api/v1/dam/hls/segments/confirm", async (request) =>
    uploads.confirm(assetOf(request), readInput(ConfirmInput, request.body)),
  );
  app.post("/api/v1/dam/hls/complete", async (request) =>
    uploads.complete(assetOf(request), readInput(CompleteInput, request.body)),
  );

  app.post("/api/v1/dam/hls/drm-key", async (request) => uploads.mintKey(begin(request)));
  app.post("/api/v1/dam/hls/drm-encrypt", async (request) => {
    uploads.notifyEncrypt(assetOf(request), readInput(EncryptInput, request.body).keys);
    return { success: true };
  });
  app.get("/api/v1/dam/hls/enc-ready", async (request) => {
    const { index } = readInput(z.object({ index: z.coerce.number() }), request.query);
    return { ready: uploads.isEncrypted(assetOf(request), index) };
  });

  app.post("/api/v1/dam/upload/check", async (request) => {
    const { id } = requireUser(sessions, request);
    return uploads.check(id, readInput(z.object({ fileName: z.string() }), request.body).fileName);
  });
  app.post("/api/v1/dam/upload/cancel", async (request) => {
    const { id } = requireUser(sessions, request);
    const { s3Key, fileName } = readInput(CancelInput, request.body);
    const cancelled = uploads
      .list(id)
      .filter((one) => !one.isSealed && (s3Key ? one.assetId === s3Key : one.fileName === (fileName ?? "")));
    await Promise.all(cancelled.map(uploads.remove));
    return { success: true };
  });
}
