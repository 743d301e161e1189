import type { DesktopApi, SelectWindowResult } from "../../../src/shared/desktopApi";
import type { StreamingStatus } from "../../../src/shared/streamingStatus";
import { MixpanelEvent } from "../../analytics/events";
import { endLivePublish, startLivePublish, takeLivePublish } from "../../analytics/mediaAnalytics";
import {
  makeNativePublishPropsRefresher,
  nativePublishAnalyticsProps,
} from "../../analytics/nativePublishProps";
import { mixpanelService } from "../../analytics/service";
import { baseFileName } from "../../lib/fileNames";
import { keepsLoop } from "../../playback/sync/shortFilm";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { shareAudioAtom } from "../../stores/consoleState";
import type { SelectedSource } from "../../stores/selectedSource";
import { sharedStore } from "../../stores/sharedStore";
import { ConnectionStatus } from "../../stores/vocabulary";
import { setModeSwitchInProgress } from "../store/streamingGuards";
import { playbackStateAtom, reopeningsAtom } from "../store/streamingState";
import { streamingStoreActions } from "../store/streamingStoreActions";
import type { SelectionContext, SelectionResult } from "./pipeline";

type Engine = DesktopApi["streaming"];

export interface EngineSelectDeps {
  /** Undefined outside the desktop app. */
  engine: () => Engine | undefined;
  takeStatus: (status: StreamingStatus | null) => void;
  announceSource: () => void;
  showError: (title: string, body?: string) => void;
}

/** Has the engine capture or open a source. While it publishes, viewers stay in the same room. */
export async function selectInEngine(
  deps: EngineSelectDeps,
  source: SelectedSource,
  { previous, isLive, isReopened = false, signal }: SelectionContext,
): Promise<SelectionResult> {
  const engine = deps.engine();
  if (!engine) return { success: false };
  // While it changes the kind of source, the engine has none for a moment.
  const changesKind = previous?.type !== source.type;
  const isLooping =
    isLive &&
    !changesKind &&
    source.type === "file" &&
    sharedStore.get(playbackStateAtom)?.isLooping === true;
  // The room takes over how the engine first plays the film.
  const isHeldBack = changesKind || isReopened || isLooping;
  if (isHeldBack) setModeSwitchInProgress(true);
  if (changesKind && source.type === "file") streamingStoreActions.setPlaybackState(null);
  const giveUp = () => void engine.selectFileSource("");
  if (source.type === "file") signal?.addEventListener("abort", giveUp);
  const opening = isReopened ? reopen(deps, engine, source) : callEngine(engine, source, isLooping);
  const answer = await opening.finally(() => {
    signal?.removeEventListener("abort", giveUp);
    if (isHeldBack) setModeSwitchInProgress(false);
  });
  if (!answer.success) {
    if (signal?.aborted) return { success: false, isExplained: true };
    if (source.type === "file") deps.showError(answer.error || "This file can't be opened. Export it again.");
    if (source.type === "screen" && isLive)
      deps.showError(answer.error || "This screen could not be selected");
    // A refused screen or file stays selected, because a later start may find it. But never in place of what
    // viewers see.
    const staysSelected = source.type === "screen" || (source.type === "file" && !isLive);
    return { success: false, staysSelected, reason: answer.reason, state: answer.state };
  }

  mixpanelService.track(MixpanelEvent.DesktopSwitchSource, {
    type: source.type,
    metadata: switchMetadata(source, answer),
  });
  const status = await engine.getStatus();
  // A paused file pushes no further status, and the store ignored its position while the kind changed.
  if (status && source.type === "file") deps.takeStatus(status);
  if (renewPublishRecord(status, source.type)) deps.announceSource();
  if (status?.initialized && status.publishers?.local === ConnectionStatus.Disconnected) {
    const { success, error } = await engine.setPreviewEnabled(true);
    if (!success) console.warn("[useStreaming] The preview could not be turned on:", error);
  }
  return { success: true };
}

export function startEnginePublishRecord(
  status: StreamingStatus | null,
  context: { sourceType: string; roomId: string; forensicWatermarkEnabled: boolean },
): void {
  startLivePublish("webrtc", nativePublishAnalyticsProps(status, context), {
    refresh: makeNativePublishPropsRefresher(context),
  });
}

/**
 * Opens the film on air once more. Viewers get it from about the same place on; what follows the room then finds the exact
 * one, and only after that does the room hear of it.
 */
async function reopen(
  { takeStatus }: EngineSelectDeps,
  engine: Engine,
  source: SelectedSource,
): Promise<SelectWindowResult> {
  const answer = await callEngine(engine, source);
  if (!answer.success) return answer;
  await engine.seekTo(sharedStore.get(playbackStateAtom)?.currentTime ?? 0);
  const status = await engine.getStatus();
  setModeSwitchInProgress(false);
  sharedStore.set(reopeningsAtom, (count) => count + 1);
  takeStatus(status);
  return answer;
}

async function callEngine(
  engine: Engine,
  source: SelectedSource,
  isLooping = false,
): Promise<SelectWindowResult> {
  switch (source.type) {
    case "file": {
      const answer = await engine.selectFileSource(source.filePath ?? "");
      if (!answer.success || !isLooping) return answer;
      const { playback } = (await engine.getStatus())?.source?.video ?? {};
      if (keepsLoop(playback?.duration)) await engine.setLoop(true);
      return answer;
    }
    case "window":
      await applySharedSound(engine);
      return engine.selectWindowSource(source.windowId ?? 0);
    case "screen":
      await applySharedSound(engine);
      return engine.selectScreenSource(source.displayId ?? 0);
    case "premiere":
      return engine.selectPremiereSource();
    case "dam":
    case "miris":
    case "screenshare":
      return { success: false };
  }
}

/** Directly before the capture begins: a file that was selected in between has turned the sound on. */
async function applySharedSound(engine: Engine): Promise<void> {
  const { success, error } = await engine.setAudioEnabled(sharedStore.get(shareAudioAtom));
  if (!success) console.warn("[useStreaming] The system's sound was not switched:", error);
}

function switchMetadata(source: SelectedSource, answer: SelectWindowResult): Record<string, unknown> {
  const { type, filePath, windowId, windowTitle, displayId } = source;
  if (type === "file") return { fileName: baseFileName(filePath) };
  if (type === "window") return { windowId, windowTitle: answer.data?.title ?? windowTitle };
  return type === "screen" ? { screenNumber: displayId } : {};
}

/** The room and the publish stay, but each source is counted as a publish of its own. False when not live. */
function renewPublishRecord(status: StreamingStatus | null, sourceType: string): boolean {
  const roomId = sharedStore.get(publisherRoomIdAtom);
  const former = takeLivePublish("webrtc", roomId);
  if (!former) return false;
  endLivePublish(former, { endReason: "source-change", keepSeatMeeting: true });
  startEnginePublishRecord(status, {
    sourceType,
    roomId: String(former.roomId ?? roomId ?? ""),
    forensicWatermarkEnabled: former.forensicWatermarkEnabled === true,
  });
  return true;
}
