import { selectedSourceAnalyticsProps } from "../analytics/damPublishProps";
import { getPublishFailureTag, trackPublishFailure } from "../analytics/publishFailures";
import { errorMessage } from "../lib/errorMessage";
import { baseFileName, isVideoFileName, withoutFile } from "../lib/fileNames";
import { heldRoomAtom, publisherRoomIdAtom, streamingStatusAtom } from "../stores/activityState";
import { localFileListAtom } from "../stores/browserFileList";
import {
  isNothingEndingAtom,
  isPresentationShownAtom,
  isReplaceableAtom,
  pipelineStatesAtom,
  presentedSourceAtom,
} from "../stores/presentation";
import { isSameSource, type SelectedSource, selectedSourceAtom } from "../stores/selectedSource";
import { atom, followAtom, sharedStore, untilTrue } from "../stores/sharedStore";
import { ALLOWED_STREAM_MODES, type StreamMode } from "../stores/vocabulary";
import type { Pipelines, SelectionContext, SelectionResult } from "./pipelines/pipeline";
import { needsOwnPresentation } from "./protectionBlock";
import { reportSwitch } from "./reportSwitch";
import type { SeatDeps } from "./seat/publisherSeat";
import { isEngineOnFile, type SourceTest, withFactsOf } from "./sources";
import { setPresentedSource, setSelectedSource } from "./store/presentationSetters";
import { beginWork } from "./store/presentationWork";
import { isChoiceDueAtom, streamModeAtomRead } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";
import { showUnsupportedFile } from "./store/streamNotices";
import type { StreamingActions } from "./streamingActions";
import { isStartDeclined } from "./streamingErrors";
import type { SwitchModeDeps } from "./switchMode";

export type SelectionRequest = SelectedSource & {
  /** Counts only where the source's type allows it. */
  mode?: StreamMode;
  /** The file on air was exported again, and is to be opened once more. */
  isNewExport?: boolean;
};

/** After the press of Stop, what is chosen is for the next start. */
const isSeenAtom = atom((get) => get(isPresentationShownAtom) && get(isReplaceableAtom));

/** A film that the browser sends is no selected source. */
const onAirAtom = atom((get) => ({ room: get(heldRoomAtom), sentFile: get(localFileListAtom).presentingId }));

export function createSourceSelection(
  { clearRoomPlayback, held }: Pick<SwitchModeDeps & SeatDeps, "clearRoomPlayback" | "held">,
  pipelines: Pipelines,
  actions: StreamingActions,
) {
  let latest: Promise<unknown> = Promise.resolve();
  const waiting = new Set<SelectionRequest>();
  /** What a refusal goes back to. */
  let fallback: SelectedSource | null = null;
  /** How often the presenter has chosen something. */
  let choices = 0;
  /** The next start takes what is added from this time on: nothing, while what was chosen waits for its first one. */
  let openSince = 0;
  function openNextStart(): void {
    openSince = Date.now();
  }
  followAtom(isSeenAtom, openNextStart);
  /** Whether viewers see what was added last. */
  let isAdditionShown = () => false;
  followAtom(onAirAtom, ({ room }) => {
    // The room can still refuse a switch.
    if (!room?.former && isAdditionShown()) sharedStore.set(isChoiceDueAtom, false);
  });
  /** What is being opened, until its selection has ended. */
  let opening: { source: SelectedSource; abort: AbortController } | null = null;
  let running: Promise<unknown> = Promise.resolve();

  /**
   * For what isn't selected at once. Returns the function that tells whether nothing was chosen after it. In the middle of
   * a presentation, a file that is still being opened is given up, and what waits to be selected is skipped.
   */
  function noteChoice(): () => boolean {
    const choice = ++choices;
    if (sharedStore.get(isReplaceableAtom)) opening?.abort.abort();
    const isSeen = sharedStore.get(isSeenAtom);
    openSince = isSeen ? Date.now() : Infinity;
    if (!isSeen) sharedStore.set(isChoiceDueAtom, false);
    return () => choice === choices;
  }

  /** Whether the next start takes what was added then. Stop keeps selected what viewers have seen: it can be the last client's. */
  const isNextStartOpen = (addedAt: number) =>
    addedAt >= openSince ||
    (!sharedStore.get(isChoiceDueAtom) &&
      [...sharedStore.get(pipelineStatesAtom).values()].every((state) => sharedStore.get(state) === "idle"));

  async function select({
    mode,
    isNewExport = false,
    ...request
  }: SelectionRequest): Promise<SelectionResult> {
    const fileName = baseFileName(request.filePath) ?? "";
    if (request.type === "file" && !isVideoFileName(fileName)) {
      showUnsupportedFile(fileName);
      return { success: false };
    }
    chooseStreamMode(request, mode);
    const previous = sharedStore.get(selectedSourceAtom);
    fallback = previous;
    const source = withFactsOf(previous, request);
    const pipeline = pipelines.for(source);
    const former = pipelines.for(previous);
    const releaseFormer = async () => (former === pipeline ? undefined : former.release());
    const wasLive = pipelines.live();
    const wasFile = sharedStore.get(presentedSourceAtom)?.type === "file";
    const starting = wasLive ? undefined : actions.startUnderWay()?.pipeline;
    const onAir = held.record();
    /** The pick got no seat: the room stays on its video. */
    const isRefused = () => wasLive !== undefined && held.record() === onAir && pipelines.live() === wasLive;
    const dropPick = async () => {
      setSelectedSource(fallback);
      if (pipeline !== wasLive) await pipeline.release();
      return { success: false, isExplained: true };
    };
    const onAirSource = sharedStore.get(presentedSourceAtom);
    const isOnAir = wasLive === pipeline && onAirSource !== null && isSameSource(onAirSource, source);
    const isReopened = source.type === "file" && isOnAir;
    // A film on air can be lost, for example with its drive.
    const isHeld = isEngineOnFile(sharedStore.get(streamingStatusAtom).source?.video, source.filePath);
    if (isReopened && !isNewExport && isHeld) {
      // The presenter has taken another pick back. Opened anew, the film would begin from its start.
      setSelectedSource(onAirSource);
      return { success: true };
    }
    const work = wasLive ? beginWork("switching") : undefined;
    work?.take(source);
    setSelectedSource(source);
    let isKeptForLater = false;
    const prepare = async (context: Omit<SelectionContext, "previous">) => {
      const result = await pipeline.select(source, { previous, ...context });
      if (result.source) setSelectedSource(result.source);
      isKeptForLater = result.staysSelected === true && !wasLive;
      if (!result.success && !result.staysSelected) setSelectedSource(fallback);
      return result;
    };
    let lateResult: SelectionResult | undefined;
    try {
      const isOwnNeeded = (wasLive ?? starting) === pipeline && needsOwnPresentation(source);
      if (isOwnNeeded && pipeline === pipelines.engine) {
        // The engine holds one source, and viewers must not get this one without the protection.
        const openLate = async () => {
          lateResult = await prepare({ isLive: false, isStarting: false, isReopened });
          return lateResult.success;
        };
        await actions.replacePresentation({ openLate }, work);
        return lateResult ?? { success: false };
      }
      // Before anything ends: if the source is refused, the room stays on its video.
      const abort = new AbortController();
      opening = { source, abort };
      const { signal } = abort;
      const result = await prepare({
        isLive: wasLive === pipeline,
        isStarting: starting === pipeline,
        isReopened,
        signal,
      });
      // A start that is under way would go live with the source that it began with.
      const begun = actions.startUnderWay();
      const live = pipelines.live() ?? begun?.pipeline;
      const isHandover = live !== undefined && live !== pipeline;
      if (!result.success) {
        if (isHandover) setSelectedSource(fallback);
        // One that stays selected for a later start has taken the former one's place.
        else if (result.staysSelected) await releaseFormer();
        return result;
      }
      if (isHandover || isOwnNeeded || result.needsRestart) {
        await actions.replacePresentation({}, work);
        if (isRefused()) return await dropPick();
        await releaseFormer();
        return result;
      }
      if (wasLive === pipeline && pipeline === pipelines.engine) {
        if (!isOnAir) reportSwitch();
        setPresentedSource(source);
        const roomId = sharedStore.get(publisherRoomIdAtom);
        // Viewers would keep its seek bar. The file's own reports end with an outage, and can't tell this after one.
        if (roomId && wasFile && source.type !== "file") clearRoomPlayback(roomId);
      }
      // The engine shows it in the room of the start that is under way.
      if (begun?.pipeline === pipeline) begun.work.take(source);
      await releaseFormer();
      return result;
    } catch (error) {
      console.error("[useStreaming] Failed to select the source:", error);
      if (wasLive) reportSwitchFailure(error, source);
      if (lateResult) return lateResult;
      if (isRefused()) return await dropPick();
      // What has the seat and can't be sent waits for Start, which tries again.
      return { success: wasLive !== undefined, isExplained: true };
    } finally {
      opening = null;
      work?.end();
      // The engine may have lost what it presents, or what a refusal has selected again. But what it still holds must not
      // take the place of a file that may be found later.
      if (!isKeptForLater) await actions.readEngineStatus();
    }
  }

  /**
   * Shows another source, also in the middle of a presentation. Selections run one after the other, so that a
   * refused one goes back to what is really shown. After the press of Stop, one waits until all has ended, and
   * then for the next Start.
   */
  function selectSource(given: SelectionRequest): Promise<SelectionResult> {
    const formerlyOpenSince = openSince;
    const isLatest = noteChoice();
    const request = { ...given };
    waiting.add(request);
    const result = latest
      .then(() => untilTrue(isNothingEndingAtom))
      .then((): Promise<SelectionResult> | SelectionResult => {
        if (!waiting.delete(request)) return { success: false };
        // It would be on air for a moment.
        if (!isLatest() && sharedStore.get(isReplaceableAtom)) return { success: false, isExplained: true };
        const selection = select(request);
        running = selection;
        return selection.then((result) => {
          const selected = sharedStore.get(selectedSourceAtom);
          const isRefused = !result.success && !(selected && isSameSource(selected, request));
          if (isRefused && isLatest()) openSince = Math.min(openSince, formerlyOpenSince);
          return result;
        });
      });
    latest = result;
    return result;
  }

  return {
    noteChoice,
    openNextStart,
    isNextStartOpen,
    noteAddition(isShown: () => boolean): void {
      if (!sharedStore.get(isReplaceableAtom)) return;
      isAdditionShown = isShown;
      sharedStore.set(isChoiceDueAtom, true);
    },
    selectSource,
    /**
     * Neither what waits to be selected nor a refusal brings back what is gone. Resolves when what was being opened has
     * been given up, or shown.
     */
    async dropSelections(isGone: SourceTest): Promise<void> {
      if (fallback && isGone(fallback)) fallback = null;
      for (const request of waiting) if (isGone(request)) waiting.delete(request);
      if (!opening || !isGone(opening.source)) return;
      opening.abort.abort();
      await running;
    },
  };
}

function chooseStreamMode({ type }: SelectedSource, requested: StreamMode | undefined): void {
  const allowed = ALLOWED_STREAM_MODES[type];
  if (allowed.length === 1) return;
  const preferred = [requested, sharedStore.get(streamModeAtomRead)];
  streamingStoreActions.setStreamMode(preferred.find((mode) => mode && allowed.includes(mode)) ?? allowed[0]);
}

function reportSwitchFailure(error: unknown, source: SelectedSource): void {
  if (isStartDeclined(error)) return;
  const tag = getPublishFailureTag(error);
  trackPublishFailure({
    ...selectedSourceAnalyticsProps(source),
    stage: "switch",
    startStage: tag?.stage,
    errorMessage: withoutFile(errorMessage(error), source.filePath),
    roomId: tag?.roomId ?? sharedStore.get(publisherRoomIdAtom),
  });
}
