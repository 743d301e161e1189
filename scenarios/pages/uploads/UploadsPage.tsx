/*
 * Shows the upload queue as a list and mounts the hooks that work on it, so uploads proceed while
 * this page is open. Chosen files go to pageApi.add rather than to a function of the queue hook,
 * and come back as rows through useUploadQueue. In the other direction, the page hands the
 * processor's progressiveHLS to pageApi, where code outside React can reach it.
 */
import { useEffect, useState } from "react";
import { useUploadQueue } from "../../../web/ingest/upload/queue/useUploadQueue";
import { useUploadQueueProcessor } from "../../../web/ingest/upload/queue/useUploadQueueProcessor";
import { usePublisherHeartbeat } from "../../../web/realtime/publisherHeartbeat";
import { activeDamAssetIdAtom } from "../../../web/stores/activityState";
import { useAtomValue } from "../../../web/stores/sharedStore";
import { AppToastContainer } from "../../../web/ui/AppToastContainer";
import { Button } from "../../../web/ui/Button";
import { Progress } from "../../../web/ui/Progress";
import { pageApi } from "./pageApi";

/** The real upload queue and its processor, with just enough of a screen to add and remove files. */
export function UploadsPage() {
  const { queue, removeFromQueue } = useUploadQueue();
  const { progressiveHLS } = useUploadQueueProcessor();
  // A second processor, as when console and meeting page are mounted together: it must stay idle.
  useUploadQueueProcessor();
  // The asset id is set by pageApi.present and pageApi.resume; reading it as an atom renders the
  // page again on a change, so the heartbeat learns of it.
  usePublisherHeartbeat({ isStreaming: useAtomValue(activeDamAssetIdAtom) !== null });
  // Without a dependency list this runs after each render, so pageApi holds the latest value;
  // before the first run it is undefined.
  useEffect(() => {
    pageApi.progressiveHLS = progressiveHLS;
  });
  const [useDrm, setUseDrm] = useState(false);

  return (
    <main className="mx-auto flex max-w-lg flex-col gap-4 p-6">
      <h1 className="text-heading">Uploads</h1>
      <label>
        <input type="checkbox" checked={useDrm} onChange={() => setUseDrm(!useDrm)} /> DRM
      </label>
      <input
        type="file"
        aria-label="Files"
        multiple
        onChange={({ target }) => {
          void pageApi.add([...(target.files ?? [])], useDrm);
          // Emptied so that choosing the same file again still fires a change event. The files
          // were copied to an array first, since clearing also empties the input's list.
          target.value = "";
        }}
      />
      <a href="/attachment">Download</a>
      {queue.map(({ id, fileName, status, error, progress, thumbnailUrl }) => (
        <section key={id} className="flex items-center gap-3">
          <img src={thumbnailUrl} alt="" className="aspect-video w-24 rounded-sm bg-stage" />
          <div className="flex grow flex-col gap-1">
            {fileName}: {error ?? status}
            <Progress value={progress} aria-label={fileName} />
          </div>
          <Button
            size="sm"
            variant="secondary"
            aria-label={`Remove ${fileName}`}
            onClick={() => removeFromQueue(id)}
          >
            Remove
          </Button>
        </section>
      ))}
      <AppToastContainer />
    </main>
  );
}
