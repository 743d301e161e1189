import { apiPath } from "../api/apiPath";
import { damApi } from "../api/damApi";
import { failureOf } from "../api/errors";
import { getJson } from "../api/jsonRequests";
import { record } from "../api/readJson";
import { isSameStorageKey } from "../lib/fileNames";
import { retryWithDelays } from "../lib/retry";
import { isTrueWithin } from "../stores/sharedStore";
import { DamType } from "../stores/vocabulary";
import { isWorkspaceKnownAtom } from "../stores/workspaceState";

const WORKSPACE_WAIT_MS = 5000;
const RETRY_DELAYS_MS = [1000, 3000];

class AssetNotFound extends Error {}

const waitForWorkspaceContext = (): Promise<boolean> => isTrueWithin(isWorkspaceKnownAtom, WORKSPACE_WAIT_MS);

async function isLocalFileReady(assetId: string): Promise<boolean> {
  const file = (await damApi.getLocalFiles()).find(({ s3Key }) => isSameStorageKey(s3Key, assetId));
  if (!file) throw new AssetNotFound(assetId);
  return file.isPrepared || file.transcodingStatus === "completed";
}

async function isChannelReady(channelId: string): Promise<boolean> {
  const path = apiPath`/mediapackage/channels/${channelId}`;
  return (await getJson(path, record<{ status?: string }>())).status !== "ingesting";
}

/** Whether a buffered file is completely prepared. If the service can't say, it counts as prepared. */
export async function checkDamAssetCompleted(assetId: string, damType: string): Promise<boolean> {
  if (damType !== DamType.LOCAL && damType !== DamType.MEDIAPACKAGE) return true;
  const isReady = damType === DamType.LOCAL ? isLocalFileReady : isChannelReady;
  if (damType === DamType.LOCAL && !(await waitForWorkspaceContext())) return true;
  try {
    return await retryWithDelays(() => isReady(assetId), RETRY_DELAYS_MS);
  } catch (error) {
    if (error instanceof AssetNotFound || failureOf(error) === "gone") return false;
    console.warn("[checkDamAssetCompleted] Completion check failed after retries; assuming complete:", error);
    return true;
  }
}
