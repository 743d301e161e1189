import type { EngineSourceVideo, StreamingStatus } from "../../../src/shared/streamingStatus";
import type { SelectedSource } from "./selectedSource";

export interface SelectionGuards {
  modeSwitch: boolean;
  hdrReinit: boolean;
}

/** Buffered files and 3D scenes are presented without the engine, so its status says nothing about them. */
function isBesideEngine({ type, mirisAssetUuid }: SelectedSource): boolean {
  return type === "dam" || (type === "miris" && Boolean(mirisAssetUuid));
}

function afterEmptySource(current: SelectedSource, guards: SelectionGuards): SelectedSource | null {
  const isKept = isBesideEngine(current) || (current.type === "file" && Boolean(current.filePath));
  return isKept || guards.modeSwitch || guards.hdrReinit ? current : null;
}

function afterEngineSource(current: SelectedSource | null, video: EngineSourceVideo): SelectedSource | null {
  const { type } = video;
  if (!type || type === "none" || (current && isBesideEngine(current))) return current;
  const isOtherFile =
    type === "file" &&
    current?.type === "file" &&
    Boolean(current.filePath && video.filePath) &&
    current.filePath !== video.filePath;
  if (isOtherFile) return current;

  const displayId = type === "screen" ? (video.displayId ?? current?.displayId) : undefined;
  const windowId = type === "window" ? (video.windowId ?? current?.windowId) : undefined;
  const filePath = type === "file" ? (video.filePath ?? current?.filePath) : undefined;
  const isSame =
    current?.type === type &&
    current.displayId === displayId &&
    current.windowId === windowId &&
    current.filePath === filePath;
  if (isSame) return current;
  const { thumbnailUrl, vttUrl, fileSize, screenDisplayName, icon, windowTitle } = current ?? {};
  return {
    type,
    displayId,
    windowId,
    filePath,
    thumbnailUrl,
    vttUrl,
    fileSize,
    screenDisplayName,
    icon,
    windowTitle,
  };
}

/** The selection after an engine status; the same record when nothing about it has changed. */
export function nextSelection(
  current: SelectedSource | null,
  { source }: Pick<StreamingStatus, "source">,
  guards: SelectionGuards,
): SelectedSource | null {
  if (source === null) return current?.type === "dam" || guards.modeSwitch ? current : null;
  const video = source?.video;
  if (!video) return current;
  const isEmpty = !video.type || video.type === "none";
  if (isEmpty) return current && afterEmptySource(current, guards);
  return afterEngineSource(current, video);
}
