import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import type { CustomerBucket } from "../media/localFiles";
import { SourceMedia } from "../media/sourceMedia";
import type { Service } from "../service";
import { organizationOf } from "../workspaces/organizationGuard";

// The id becomes a folder name.
const AssetInput = z.object({ assetId: z.string().regex(/^[\w-]{1,100}$/) });
const Asset = AssetInput.shape;
const Index = z.int().nonnegative();
const FileFacts = { fileName: z.string().min(1), fileSize: z.number().nonnegative() };

const NamesInput = z.strictObject({
  ...Asset,
  names: z.array(z.string()).max(500),
  platform: z.string().optional(),
  operatingSystem: z.string().optional(),
});
const PlanInput = z.strictObject({
  ...Asset,
  ...FileFacts,
  sourceDuration: z.number().optional(),
  segmentDurations: z.array(z.number().positive().max(86_400)).min(1).max(100_000),
  firstStartTime: z.number().min(0).max(86_400),
  pdtAnchorEpochMs: z.number().min(0).max(1e14),
});
const ConfirmInput = z.strictObject({
  ...Asset,
  segments: z.array(z.strictObject({ index: Index, durationSec: z.number(), bytes: Index })),
  anchor: Index.optional(),
});
const CompleteInput = z.strictObject({
  ...Asset,
  ...FileFacts,
  ...SourceMedia,
  duration: z.number().nonnegative(),
  totalSegments: Index.optional(),
  drmEnabled: z.boolean().optional(),
  socketId: z.string().nullish(),
});
const EncryptInput = z.strictObject({ ...Asset, keys: z.array(z.string()).max(50) });
const CancelInput = z.strictObject({ s3Key: z.string().nullish(), fileName: z.string().nullish() });

interface UploadRoutesDeps extends Pick<Service, "sessions" | "uploads"> {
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
    const organizationId = organizationOf(request);
    uploads.begin(asset, { organizationId, bucket: customerBucketOf(organizationId ?? "") });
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
    return uploads.check(id, readInput(z.strictObject({ fileName: z.string() }), request.body).fileName);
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
