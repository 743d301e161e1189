import type { DesktopApi, SelectWindowResult } from "../../src/shared/desktopApi";
import { selectedSourceAnalyticsProps } from "../analytics/damPublishProps";
import { MixpanelEvent } from "../analytics/events";
import { endLivePublish, startLivePublish, takeLivePublish } from "../analytics/livePublishes";
import {
  makeNativePublishPropsRefresher,
  nativePublishAnalyticsProps,
} from "../analytics/nativePublishProps";
import { trackPublishFailure } from "../analytics/publishFailures";
import { mixpanelService } from "../analytics/service";
import { errorMessage } from "../lib/errorMessage";
import { publisherRoomIdAtom } from "../stores/activityState";
import { sharedStore } from "../stores/sharedStore";
import { ConnectionStatus } from "../stores/vocabulary";
import { type SelectedSource, selectedSourceAtom } from "./store/selectedSource";
import { setModeSwitchInProgress } from "./store/streamingGuards";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { isNativePublishActiveAtom } from "./streamingActions";

/** What the engine captures live. */
export type CaptureSelection = Pick<
  SelectedSource,
  "thumbnailUrl" | "screenDisplayName" | "icon" | "windowTitle"
> &
  ({ type: "screen"; displayId?: number } | { type: "window"; windowId: number } | { type: "premiere" });

export interface SelectionResult {
  success: boolean;
  /** Only for a window or Premiere that the engine refused. */
  reason?: SelectWindowResult["reason"];
  state?: SelectWindowResult["state"];
}

type SelectEngine = Pick<
  DesktopApi["streaming"],
  "getStatus" | "selectScreenSource" | "selectWindowSource" | "selectPremiereSource" | "setPreviewEnabled"
>;

export interface SelectDeps {
  engine: () => SelectEngine | undefined;
  announceSource: () => void;
  showError: (text: string) => void;
}

function selectInEngine(engine: SelectEngine, selection: CaptureSelection): Promise<SelectWindowResult> {
  switch (selection.type) {
    case "screen":
      return engine.selectScreenSource(selection.displayId ?? 0);
    case "window":
      return engine.selectWindowSource(selection.windowId);
    case "premiere":
      return engine.selectPremiereSource();
  }
}

function switchMetadata(selection: CaptureSelection, answer: SelectWindowResult): Record<string, unknown> {
  switch (selection.type) {
    case "screen":
      return { screenNumber: selection.displayId };
    case "window":
      return { windowId: selection.windowId, windowTitle: answer.data?.title ?? selection.windowTitle };
    case "premiere":
      return {};
  }
}

export function createSourceSelection({ engine: getEngine, announceSource, showError }: SelectDeps) {
  let latest: Promise<unknown> = Promise.resolve();

  /** The room and the publish stay; what is counted is a new one for each source. */
  async function renewLivePublish(engine: SelectEngine, sourceType: string): Promise<void> {
    const status = await engine.getStatus();
    const former = takeLivePublish("webrtc", sharedStore.get(publisherRoomIdAtom));
    if (!former) return;
    endLivePublish(former, { endReason: "source-change", keepSeatMeeting: true });
    const context = {
      sourceType,
      roomId: String(former.roomId ?? sharedStore.get(publisherRoomIdAtom) ?? ""),
      forensicWatermarkEnabled: former.forensicWatermarkEnabled === true,
    };
    startLivePublish("webrtc", nativePublishAnalyticsProps(status, context), {
      refresh: makeNativePublishPropsRefresher(context),
    });
    announceSource();
  }

  async function turnPreviewOn(engine: SelectEngine): Promise<void> {
    const status = await engine.getStatus();
    if (!status?.initialized || status.publishers?.local !== ConnectionStatus.Disconnected) return;
    const { success, error } = await engine.setPreviewEnabled(true);
    if (!success) console.warn("[useStreaming] The preview could not be turned on:", error);
  }

  function refuse(
    selection: CaptureSelection,
    previous: SelectedSource | null,
    answer: SelectWindowResult,
    isLive: boolean,
  ): SelectionResult {
    if (selection.type === "screen") {
      // It stays chosen: a later start can find it again.
      if (isLive) showError(answer.error || "This screen could not be selected");
      return { success: false };
    }
    streamingStoreActions.setSelectedSource(previous);
    return { success: false, reason: answer.reason, state: answer.state };
  }

  async function select(selection: CaptureSelection): Promise<SelectionResult> {
    const engine = getEngine();
    if (!engine) return { success: false };
    const previous = sharedStore.get(selectedSourceAtom);
    const isLive = sharedStore.get(isNativePublishActiveAtom);
    if (isLive) streamingStoreActions.setIsLoading(true, "switching");
    // Between two kinds of source the engine has none for a moment.
    const changesKind = previous?.type !== selection.type;
    streamingStoreActions.setSelectedSource(selection);
    if (changesKind) setModeSwitchInProgress(true);
    try {
      const answer = await selectInEngine(engine, selection).finally(() => {
        if (changesKind) setModeSwitchInProgress(false);
      });
      if (!answer.success) return refuse(selection, previous, answer, isLive);
      mixpanelService.track(MixpanelEvent.DesktopSwitchSource, {
        type: selection.type,
        metadata: switchMetadata(selection, answer),
      });
      await renewLivePublish(engine, selection.type);
      await turnPreviewOn(engine);
      return { success: true };
    } catch (error) {
      console.error("[useStreaming] Failed to select the source:", error);
      if (isLive) {
        trackPublishFailure({
          ...selectedSourceAnalyticsProps(selection),
          stage: "switch",
          errorMessage: errorMessage(error),
          roomId: sharedStore.get(publisherRoomIdAtom),
        });
      }
      return { success: false };
    } finally {
      streamingStoreActions.clearLoadingIfDirection("switching");
    }
  }

  /**
   * Shows another source, also in the middle of a presentation: viewers stay in the same room. One after the
   * other, so that a refused source gives way to the one that the engine really shows.
   */
  return function selectSource(selection: CaptureSelection): Promise<SelectionResult> {
    const result = latest.then(() => select(selection));
    latest = result;
    return result;
  };
}
