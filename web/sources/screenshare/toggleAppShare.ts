import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { browserFileList } from "../../stores/browserFileList";
import { isReplaceableAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { presentInstead } from "../presenting/presenting";

/** Captures a window, screen or tab in real time. In the middle of a presentation it goes live at once. */
export async function toggleAppShare(): Promise<void> {
  let isLive = false;
  const isPicked = await webPublisherController.prepareScreen(() => {
    // Not sooner: a presentation that ended while the picker was open must not begin again.
    isLive = sharedStore.get(isReplaceableAtom);
  });
  if (!isPicked) return;
  streaming.releaseOthers("browser");
  // Still selected, a file would take the capture's place when that ends, and end it when it is removed.
  browserFileList.select(null);
  if (isLive) await presentInstead("browser");
}
