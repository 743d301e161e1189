import { webPublisherLifecycleView } from "../../publishing/realTime/createWebPublisherController";
import { webPublisherAtom } from "../../publishing/realTime/webPublisherController";
import {
  captureHasAudioAtom,
  captureLabelAtom,
  screenshareCaptureAtom,
  screenshareDrmActiveAtom,
} from "../../publishing/whip/screenshareState";
import { shownSourceAtom } from "../../stores/presentation";
import type { PipelineName } from "../../stores/selectedSource";
import { sceneNameOf } from "../../stores/selectedSource";
import { type Atom, atom } from "../../stores/sharedStore";
import type { ReadyItem } from "../rows/readyItem";
import { captureToReadyItem, screenshareRow } from "../rows/screenshareRow";
import { detachedRowAtom } from "./detachedPipeline";

const browserRowAtom = atom((get) => {
  const { lifecycle } = get(webPublisherAtom);
  const { previewStream } = webPublisherLifecycleView(lifecycle);
  return previewStream && lifecycle.status !== "stopping" ? captureToReadyItem(previewStream) : null;
});

const sceneRowAtom = atom((get): ReadyItem | null => {
  const source = get(shownSourceAtom);
  if (source?.type !== "miris") return null;
  return {
    id: "miris-scene",
    name: sceneNameOf(source),
    status: "ready",
    source: "miris",
    subtitle: "Streamable",
    selectable: false,
  };
});

/** The desktop's own pipeline has no place in the panel. */
export type PanelPipeline = Exclude<PipelineName, "engine">;

/** What waits or is live there and has no row in the lists of files. Of several that wait, Start takes the first. */
export const CAPTURE_ROWS: Readonly<Record<PanelPipeline, Atom<ReadyItem | null> | null>> = {
  screenshare: atom(
    (get) =>
      get(screenshareCaptureAtom) &&
      screenshareRow(get(captureLabelAtom), {
        isDrm: get(screenshareDrmActiveAtom),
        hasSound: get(captureHasAudioAtom),
      }),
  ),
  detached: detachedRowAtom,
  browser: browserRowAtom,
  buffered: null,
  scene: sceneRowAtom,
};
