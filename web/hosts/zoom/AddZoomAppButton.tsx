import { promptZoomAuthorize } from "../../platform/zoomSdk";
import { Button } from "../../ui/Button";
import { toast } from "../../ui/toast";

function addApp(): void {
  promptZoomAuthorize().catch((error: unknown) => {
    console.error("[AddZoomApp] Zoom refused:", error);
    toast.error("Zoom couldn't add the app", 'Open "Apps" in Zoom, and add Quorvane there.', {
      group: "zoom-add-app",
    });
  });
}

/** For people who are signed in to Zoom, but haven't added the app. Zoom tells the page when they have. */
export const AddZoomAppButton = () => <Button onClick={addApp}>Add the app</Button>;
