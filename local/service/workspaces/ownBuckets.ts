import { join } from "node:path";
import type { ByoS3Setup } from "../../../web/api/workspacesApi";
import type { Workspace } from "./workspaces";

export interface OwnBucket {
  name: string;
  /** Absolute; includes the path prefix. Objects are plain files below it, and it may not exist yet. */
  folder: string;
}

/** Buckets that workspaces connected in place of the service's storage. */
export function openOwnBuckets(dataDir: string) {
  const folderOf = ({ bucket, pathPrefix = "" }: ByoS3Setup) =>
    join(dataDir, "customer-buckets", bucket, pathPrefix);

  return {
    folderOf,
    /** Returns undefined for a personal workspace, and for one that stores with the service. */
    of(workspace: Workspace | undefined): OwnBucket | undefined {
      const config = workspace?.ownBucket;
      return config && { name: config.bucket, folder: folderOf(config) };
    },
  };
}

export type OwnBuckets = ReturnType<typeof openOwnBuckets>;
