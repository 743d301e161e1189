import type { ChosenMirisAsset } from "../../scene3d/account/MirisAssetDialog";
import { isPickLiveAtom } from "../../stores/presentation";
import { sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { SurfacedStreamingError } from "../../streaming/seat/publisherSeat";
import { streaming } from "../../streaming/streaming";
import { isStartDeclined } from "../../streaming/streamingErrors";
import { toast } from "../../ui/toast";

/** Presents a scene at once, in place of what is live; `start` if nothing is. Shows its own messages. */
export async function presentScene(
  { id, name }: ChosenMirisAsset,
  start: () => Promise<void>,
): Promise<void> {
  streaming.releaseOthers("scene");
  // It takes the place of what is live by itself. If it ends there, it was stopped, and stays ended.
  const wasLive = sharedStore.get(isPickLiveAtom);
  try {
    const scene = { type: SourceType.Miris, mirisAssetUuid: id, mirisAssetName: name };
    const { success } = await streaming.selectSource(scene);
    if (success && !wasLive) await start();
  } catch (error) {
    if (error instanceof SurfacedStreamingError || isStartDeclined(error)) return;
    console.error("[CloudStoragePanel] Failed to present Miris asset:", error);
    toast.error("Failed to start Miris stream. Please try again.", { group: "presenting-failed" });
  }
}
