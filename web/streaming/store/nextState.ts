import type { EngineSourceVideo, StreamingStatus } from "../../../src/shared/streamingStatus";
import type { StreamingLoading } from "../../stores/activityState";
import { ConnectionStatus } from "../../stores/vocabulary";
import type { SelectedSource } from "./selectedSource";

export interface LoadingGuards {
  modeSwitch: boolean;
  reset: boolean;
}

export const IDLE: StreamingLoading = { isLoading: false, direction: null };

const STARTED: readonly ConnectionStatus[] = [ConnectionStatus.Publishing, ConnectionStatus.Error];
const STOPPED: readonly ConnectionStatus[] = [ConnectionStatus.Disconnected, ConnectionStatus.Uninitialized];

/** Whether the gateway publisher's state ends the pending start, stop or switch. */
export function nextLoading(
  current: StreamingLoading,
  janus: ConnectionStatus | undefined,
  guards: LoadingGuards,
): StreamingLoading {
  if (!janus || !current.isLoading) return current;
  switch (current.direction) {
    case null:
      return current;
    case "starting":
      return STARTED.includes(janus) ? IDLE : current;
    case "switching":
      return !guards.modeSwitch && STARTED.includes(janus) ? IDLE : current;
    case "stopping":
      return !guards.reset && STOPPED.includes(janus) ? IDLE : current;
  }
}

export interface SelectionGuards {
  modeSwitch: boolean;
  hdrReinit: boolean;
}

/** What is presented without the engine; its status says nothing about that. */
function isBesideEngine({ type, mirisAssetUuid }: SelectedSource): boolean {
  return type === "dam" || type === "screenshare" || (type === "miris" && Boolean(mirisAssetUuid));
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
  if (source === null) {
    // An engine without a source says so in this way, too: also after it was cleared for what it doesn't show.
    const isKept = guards.modeSwitch || guards.hdrReinit || (current && isBesideEngine(current));
    return isKept ? current : null;
  }
  const video = source?.video;
  if (!video) return current;
  const isEmpty = !video.type || video.type === "none";
  if (isEmpty) return current && afterEmptySource(current, guards);
  return afterEngineSource(current, video);
}
