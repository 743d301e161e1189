import { mirisApi } from "../api/mirisApi";
import { isMirisStreamingAtom } from "../stores/activityState";
import { useAtomValue } from "../stores/sharedStore";
import { streaming } from "./streaming";

const actions = {
  /** Presents the selected scene. */
  start: () => streaming.startStreaming({ pipeline: "scene" }),
  stop: streaming.stopStreaming,
  getViewerKey: mirisApi.getViewerKey,
};

/** Presenting 3D scenes, for components. */
export function useMirisStreamActions() {
  return { isPublishing: useAtomValue(isMirisStreamingAtom), ...actions };
}
