import { apiClient, type RequestOptions } from "../../api/client";
import { damApi } from "../../api/damApi";
import { putWithinLimit } from "../../api/putWithinLimit";
import { type ByoS3TestResult, workspacesApi } from "../../api/workspacesApi";
import { DamType } from "../../stores/vocabulary";

/** The stage that the page adds to those of the service. */
export const UPLOAD_STAGE = "upload";
const SERVICE_STAGES = ["reach", "external_id", "write", "read", "delete"];

const OBJECT = "clear/master.m3u8";
const HEADERS = { "Content-Type": "application/vnd.apple.mpegurl", "Cache-Control": "public, max-age=1" };
const TIMEOUT_MS = 15_000;

const UPLOAD_REFUSED: ByoS3TestResult["failure"] = {
  title: "This browser couldn't upload to the bucket",
  detail: "The bucket is connected, but presenters' uploads fail until this is solved.",
  hint: "Paste the CORS configuration of step 4 into the bucket's permissions. If it's there, ask your IT team whether the network blocks the bucket.",
};

async function sendObject(url: string): Promise<boolean> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const request = { headers: HEADERS, attempt: 0, isLastAttempt: true, signal };
  return putWithinLimit(url, new Blob(["#EXTM3U\n"]), request).then(
    ({ ok }) => ok,
    () => false,
  );
}

/** Rejects if the service hands out no URL, which says nothing about the bucket. */
async function canUpload(slug: string): Promise<boolean> {
  const { organization } = await workspacesApi.getWorkspace(slug);
  // The portal may show another workspace than the one in use.
  const options: RequestOptions = {
    isPersonal: true,
    headers: { "x-organization-id": organization?.id ?? "" },
  };
  const assetId = crypto.randomUUID();
  const urls = await damApi.batchHLSPresignedUrls(DamType.LOCAL, assetId, [OBJECT], options);
  const { uploadUrl } = urls[OBJECT] ?? {};
  if (!uploadUrl) throw new Error(`No presigned URL for ${OBJECT}`);
  const isStored = await sendObject(uploadUrl);
  apiClient.post("/dam/upload/cancel", { s3Key: assetId }, options).catch(() => {});
  return isStored;
}

/**
 * Uploads to a workspace's own bucket as a presenter's page does. To be called once the service's checks have passed:
 * those don't need the bucket's CORS configuration, and pass without it.
 */
export async function tryBucketUpload(slug: string): Promise<ByoS3TestResult> {
  const isStored = await canUpload(slug).catch(() => undefined);
  const status = isStored === undefined ? "untried" : isStored ? "ok" : "failed";
  return {
    ok: isStored !== false,
    stages: [...SERVICE_STAGES.map((key) => ({ key, status: "ok" })), { key: UPLOAD_STAGE, status }],
    ...(isStored === false && { failure: UPLOAD_REFUSED }),
  };
}

export const uploadStatusOf = ({ stages }: ByoS3TestResult) =>
  stages.find(({ key }) => key === UPLOAD_STAGE)?.status;
