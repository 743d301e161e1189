import { useUploadQueueProcessor } from "../../ingest/upload/queue/useUploadQueueProcessor";
import { useCloudFileEvents } from "../../sources/cloud/preparation/useCloudFileEvents";
import "../../sources/files/realtimeGuards";

/** Runs the uploads. A chunk of its own: the console's first view needs none of the media code. */
export default function UploadQueueRunner() {
  useUploadQueueProcessor();
  useCloudFileEvents();
  return null;
}
