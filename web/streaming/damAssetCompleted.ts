import { apiPath } from "../api/apiPath";
import { apiClient } from "../api/client";
import { damApi } from "../api/damApi";
import { apiErrorStatus } from "../api/errors";
import { delay } from "../lib/delay";
import { sharedStore } from "../stores/sharedStore";
import { DamType } from "../stores/vocabulary";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  PERSONAL_WORKSPACE_SLUG,
} from "../stores/workspaceState";

const WORKSPACE_WAIT_MS = 5000;
const ATTEMPT_DELAYS_MS = [0, 1000, 3000];

class AssetNotFound extends Error {}

function isWorkspaceKnown(): boolean {
  const slug = sharedStore.get(currentWorkspaceSlugAtom);
  return slug === PERSONAL_WORKSPACE_SLUG || Boolean(slug && sharedStore.get(currentOrganizationIdAtom));
}

/** Files are listed for the workspace that the request names; before it is known they belong to another one. */
function waitForWorkspaceContext(): Promise<boolean> {
  if (isWorkspaceKnown()) return Promise.resolve(true);
  return new Promise((resolve) => {
    const settle = () => {
      if (!isWorkspaceKnown()) return;
      end(true);
    };
    const stops = [currentWorkspaceSlugAtom, currentOrganizationIdAtom].map((cell) =>
      sharedStore.sub(cell, settle),
    );
    const timer = setTimeout(() => end(false), WORKSPACE_WAIT_MS);
    const end = (isKnown: boolean) => {
      clearTimeout(timer);
      for (const stop of stops) stop();
      resolve(isKnown);
    };
  });
}

async function isLocalFileReady(assetId: string): Promise<boolean> {
  const file = (await damApi.getLocalFiles()).find(({ s3Key }) => s3Key === assetId);
  if (!file) throw new AssetNotFound(assetId);
  return file.isPrepared || file.transcodingStatus === "completed";
}

async function isChannelReady(channelId: string): Promise<boolean> {
  const { data } = await apiClient.get<{ status?: string }>(apiPath`/mediapackage/channels/${channelId}`);
  return data.status !== "ingesting";
}

/** Whether a buffered file has been prepared to its end. What cannot be asked counts as prepared. */
export async function checkDamAssetCompleted(assetId: string, damType: string): Promise<boolean> {
  if (damType !== DamType.LOCAL && damType !== DamType.MEDIAPACKAGE) return true;
  const isReady = damType === DamType.LOCAL ? isLocalFileReady : isChannelReady;
  if (damType === DamType.LOCAL && !(await waitForWorkspaceContext())) return true;
  let failure: unknown;
  for (const delayMs of ATTEMPT_DELAYS_MS) {
    await delay(delayMs);
    try {
      return await isReady(assetId);
    } catch (error) {
      failure = error;
    }
  }
  if (failure instanceof AssetNotFound || apiErrorStatus(failure) === 404) return false;
  console.warn("[checkDamAssetCompleted] Completion check failed after retries; assuming complete:", failure);
  return true;
}
