import { isMirisStreamingAtom } from "../../stores/activityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { SourceType } from "../../stores/vocabulary";
import { selectedSourceAtom } from "../../streaming/store/selectedSource";
import { streamingStoreActions } from "../../streaming/store/streamingStoreActions";
import { streaming } from "../../streaming/streaming";
import type { ReadyItem } from "../rows/readyItem";
import type { PresentEngine } from "./presentEngine";

const selectedSceneAtom = atom((get) => {
  const source = get(selectedSourceAtom);
  return source?.type === SourceType.Miris ? source : null;
});

/** 3D scenes, which viewers load from the scene service. */
export const sceneEngine: PresentEngine = {
  isLiveAtom: isMirisStreamingAtom,
  isReadyAtom: atom((get) => get(selectedSceneAtom) !== null),
  captureAtom: atom((get): ReadyItem | null => {
    const scene = get(selectedSceneAtom);
    return (
      scene && {
        id: "miris-scene",
        name: scene.mirisAssetName ?? scene.mirisAssetUuid ?? "3D asset",
        status: "ready",
        source: "miris",
        subtitle: "Streamable",
        selectable: false,
      }
    );
  }),
  start: streaming.toggleStreaming,
  release() {
    if (sharedStore.get(selectedSceneAtom)) streamingStoreActions.setSelectedSource(null);
  },
};
