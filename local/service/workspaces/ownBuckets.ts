import { join } from "node:path";
import type { ByoS3Setup } from "../../../web/api/workspacesApi";
import type { Workspace } from "./workspaces";

export interface OwnBucket {
  name: string;
  /** Absolute; includes the path prefix. Objects are plain files below it, and it may not exist yet. */
  folder: string;
}

const FOLDER = "customer-buckets";

/** Returns the customer's bucket in which an object of the storage lies. */
export const ownBucketOfKey = (key: string): string | undefined => {
  const [folder, bucket] = key.split("/");
  return folder === FOLDER ? bucket : undefined;
};

/** Buckets that workspaces connected in place of the service's storage. */
export function openOwnBuckets(dataDir: string) {
  const folderOf = ({ bucket, pathPrefix = "" }: ByoS3Setup) => join(dataDir, FOLDER, bucket, pathPrefix);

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
