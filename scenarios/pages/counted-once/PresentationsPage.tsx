import { endLivePublishes, startLivePublish } from "../../../web/analytics/livePublishes";
import { useClosingCleanup } from "../../../web/streaming/desktop/useClosingCleanup";
import { Button } from "../../../web/ui/Button";

export const LIVE_ROOM = "1001";
const FILE_ROOM = "1002";

export const presentedFile = () => ({ roomId: FILE_ROOM, assetId: "cut.mp4", pipeline: "s3" });
const livePicture = () => ({ roomId: LIVE_ROOM, pipeline: "webrtc", sourceKind: "desktop-screen" });

async function endWithApp(): Promise<void> {
  endLivePublishes({ endReason: "app-close", unloading: true });
}

/** Presents without media: only what is counted of it. */
export function PresentationsPage() {
  useClosingCleanup(endWithApp);
  return (
    <main className="mx-auto flex max-w-lg flex-col items-start gap-5 p-6">
      <h1 className="text-heading">Presentations</h1>
      <Button onClick={() => startLivePublish("webrtc", livePicture())}>Present live</Button>
      <Button onClick={() => startLivePublish("dam", presentedFile())}>Present file</Button>
      <Button onClick={() => endLivePublishes({ endReason: "stop" })}>Stop</Button>
    </main>
  );
}
