import { webPublisherLifecycleView } from "../../publishing/realTime/createWebPublisherController";
import { webPublisherController } from "../../publishing/realTime/webPublisherController";
import { browserFileList } from "../../stores/browserFileList";
import { isReplaceableAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { streaming } from "../../streaming/streaming";
import { presentInstead } from "../presenting/presenting";

/** Captures a window, screen or tab in real time; the second press ends that. */
export async function toggleAppShare(): Promise<void> {
  const { kind } = webPublisherLifecycleView(webPublisherController.getSnapshot().lifecycle);
  if (kind === "screen") return webPublisherController.stop();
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
