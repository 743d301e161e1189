import { rm } from "node:fs/promises";
import type { BucketFault, Uplink } from "../../bucket/bucketFaults";
import type { Service } from "../service";

/** What scenarios may ask of the bucket and of uploads. */
export function uploadControls(
  { bucket, uploads }: Pick<Service, "bucket" | "uploads">,
  idOf: (who: string) => string,
) {
  return {
    listUploads: (who: string) => uploads.list(idOf(who)),
    /** Where an upload's object lies on disk. */
    locateObject: (who: string, assetId: string, name: string) =>
      uploads.fileOf({ ownerId: idOf(who), assetId }, name),
    /** Deletes an object from the bucket without the service knowing. */
    loseObject: (who: string, assetId: string, name: string) =>
      rm(uploads.fileOf({ ownerId: idOf(who), assetId }, name)),
    /** Rejects the next confirmations with "storage_unavailable". */
    makeStorageUnavailable(confirmations: number) {
      uploads.settings.unavailableConfirmations = confirmations;
    },
    /** Makes each object's encrypted copy appear this much later. */
    delayEncryption(delayMs: number) {
      uploads.settings.encryptionDelayMs = delayMs;
    },

    listBucketRequests: () => bucket.requests,
    failBucket: (fault: BucketFault) => bucket.faults.add(fault),
    /** Also lets held requests proceed. */
    stopFailingBucket: () => bucket.faults.clear(),
    setUplink(uplink: Uplink) {
      bucket.faults.uplink = uplink;
    },
    /** How long the URLs signed from now on are valid. */
    setPresignedUrlLife(lifeMs: number) {
      bucket.settings.urlLifeMs = lifeMs;
    },
  };
}
