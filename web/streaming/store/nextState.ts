import type {
  EngineSourceType,
  EngineSourceVideo,
  StreamingStatus,
} from "../../../src/shared/streamingStatus";
import { isSameSource, pipelineOf, type SelectedSource } from "../../stores/selectedSource";

export interface SelectionGuards {
  modeSwitch: boolean;
  hdrReinit: boolean;
}

/** What the engine shows, with the texts that the page knows of it. */
export function followEngine(known: SelectedSource | null, video: EngineSourceVideo): SelectedSource | null {
  const { type } = video;
  if (!type || type === "none") return known;
  const next = engineSource(type, video, known);
  if (known && isSameSource(known, next)) return known;
  const { thumbnailUrl, vttUrl, fileSize, screenDisplayName, icon, windowTitle } = known ?? {};
  return { ...next, thumbnailUrl, vttUrl, fileSize, screenDisplayName, icon, windowTitle };
}

/** These sources are presented without the engine, so its status says nothing about them. */
const isBesideEngine = (source: SelectedSource) => pipelineOf(source) !== "engine";

function afterEmptySource(current: SelectedSource, guards: SelectionGuards): SelectedSource | null {
  const isKept = isBesideEngine(current) || (current.type === "file" && Boolean(current.filePath));
  return isKept || guards.modeSwitch || guards.hdrReinit ? current : null;
}

function afterEngineSource(current: SelectedSource | null, video: EngineSourceVideo): SelectedSource | null {
  if (current && isBesideEngine(current)) return current;
  const isOtherFile =
    video.type === "file" &&
    current?.type === "file" &&
    Boolean(current.filePath && video.filePath) &&
    current.filePath !== video.filePath;
  return isOtherFile ? current : followEngine(current, video);
}

function engineSource(
  type: Exclude<EngineSourceType, "none">,
  video: EngineSourceVideo,
  current: SelectedSource | null,
): SelectedSource {
  switch (type) {
    case "screen":
      return { type, displayId: video.displayId ?? current?.displayId };
    case "window":
      return { type, windowId: video.windowId ?? current?.windowId };
    case "file":
      return { type, filePath: video.filePath ?? current?.filePath };
    case "premiere":
      return { type };
  }
}

/** The selection after an engine status; the same record when nothing about it has changed. */
export function nextSelection(
  current: SelectedSource | null,
  { source }: Pick<StreamingStatus, "source">,
  guards: SelectionGuards,
): SelectedSource | null {
  if (source === null) {
    // An engine without a source reports "none" too, also after it was cleared for a source that it doesn't
    // show.
    const isKept = guards.modeSwitch || guards.hdrReinit || (current && isBesideEngine(current));
    return isKept ? current : null;
  }
  const video = source?.video;
  if (!video) return current;
  const isEmpty = !video.type || video.type === "none";
  if (isEmpty) return current && afterEmptySource(current, guards);
  return afterEngineSource(current, video);
}
