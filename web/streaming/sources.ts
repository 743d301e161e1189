import type { EngineSourceVideo, StreamingStatus } from "../../src/shared/streamingStatus";
import type { LivePublishEndReason } from "../analytics/mediaAnalytics";
import { isSameStorageKey } from "../lib/fileNames";
import { onEachConnection } from "../realtime/socket";
import { heldRoomAtom, workAtom } from "../stores/activityState";
import { isPresentationUnderWayAtom, presentedSourceAtom } from "../stores/presentation";
import {
  fileNameOf,
  isOtherCut,
  isSameSource,
  providerIdOf,
  type SelectedDamFile,
  type SelectedSource,
  selectedSourceAtom,
} from "../stores/selectedSource";
import { atom, followAtom, type Getter, sharedStore, untilTrue } from "../stores/sharedStore";
import { DamType } from "../stores/vocabulary";
import type { Pipeline, Pipelines } from "./pipelines/pipeline";
import { reportSwitch } from "./reportSwitch";
import type { SeatEnd } from "./seat/heldSeat";
import {
  isLostToEngine,
  setPresentedSource,
  setPublisherRoomId,
  setSelectedSource,
  setStreamingStatus,
} from "./store/presentationSetters";
import { isRestartAwaitedAtom, isRestartOverdue } from "./store/recentPresenter";
import { beginStreamingReset } from "./store/streamingGuards";
import { isChoiceDueAtom, isStoppedByHandAtom, watermarkTextAtom } from "./store/streamingState";
import { streamingStoreActions } from "./store/streamingStoreActions";
import {
  showPresentedFileRemoved,
  showPresentedPremiereGone,
  showPresentedScreenGone,
  showPresentedWindowClosed,
} from "./store/streamNotices";
import type { StreamingActions } from "./streamingActions";

/*
 * The selected source is what the next start takes, and nothing ends because it changes. What viewers see belongs to the
 * held room. Whoever adds or removes files says so here, and needs to know neither.
 */

export type SourceTest = (source: SelectedSource) => boolean;

/** For a file: by its storage key, its channel's id, or its path on this machine. */
export const isFileWith =
  (isKey: (assetIdOrPath: string) => boolean): SourceTest =>
  ({ damFile, filePath }) =>
    [damFile?.assetId, filePath].some((key) => key !== undefined && isKey(key));

export const isFileWithKey = (key: string): SourceTest => isFileWith((one) => one === key);

/** The engine may leave out the path of the file that it was given. */
export const isEngineOnFile = (video: EngineSourceVideo | undefined, filePath: string | undefined): boolean =>
  video?.type === "file" && (video.filePath ?? filePath) === filePath;

/** Two stored films of one name. */
function isOtherVersion({ damFile: one }: SelectedSource, { damFile: other }: SelectedSource): boolean {
  if (!one || !other) return false;
  return one.damType === DamType.LOCAL && other.damType === DamType.LOCAL
    ? !isSameStorageKey(one.assetId, other.assetId)
    : isOtherCut(one, other);
}

/** The same file keeps its thumbnail and size when it is selected again, or for the other delivery. */
export function withFactsOf(previous: SelectedSource | null, source: SelectedSource): SelectedSource {
  const name = fileNameOf(source);
  if (!previous || !name || name !== fileNameOf(previous) || isOtherVersion(previous, source)) return source;
  const {
    thumbnailUrl = previous.thumbnailUrl,
    vttUrl = previous.vttUrl,
    fileSize = previous.fileSize,
  } = source;
  return { ...source, thumbnailUrl, vttUrl, fileSize };
}

/** Selects what has become presentable, unless the presenter has selected something else. Returns whether it did. */
export function offerSource(source: SelectedSource): boolean {
  if (sharedStore.get(selectedSourceAtom) || sharedStore.get(isChoiceDueAtom)) return false;
  setSelectedSource(source);
  return true;
}

/**
 * The selected cloud file may have been prepared again: the next start takes the copy that is listed now. What viewers see
 * stays as it is.
 */
export function renewSelectedCopy(listed: readonly SelectedSource[]): void {
  const selected = sharedStore.get(selectedSourceAtom);
  const file = selected?.damFile;
  if (!file || isSourceInUse((source) => isSameSource(source, selected))) return;
  const copies = listed.filter(
    ({ damFile }) => damFile?.damType === file.damType && providerIdOf(damFile) === providerIdOf(file),
  );
  const copy = copies.find((source) => isSameSource(source, selected)) ?? copies[0];
  if (!copy?.damFile) return;
  const facts = Object.entries(copy.damFile).filter(([, value]) => value !== undefined);
  // A new object would load the preview anew.
  if (facts.every(([name, value]) => file[name as keyof SelectedDamFile] === value)) return;
  const isOther = isOtherCut(copy.damFile, file);
  // The position was one in the former cut.
  if (isOther) streamingStoreActions.setPlaybackState(null);
  // The list may leave out what is already known of this copy.
  const damFile =
    !isOther && isSameSource(copy, selected) ? { ...file, ...Object.fromEntries(facts) } : copy.damFile;
  setSelectedSource(withFactsOf(selected, { ...copy, damFile }));
}

type SourceFacts = Pick<SelectedSource, "thumbnailUrl" | "vttUrl" | "mirisSharedOrientationControl">;

/** Adds what has become known of a source, wherever it is shown. */
export function refineSource(isMeant: SourceTest, facts: Partial<SourceFacts>): void {
  const refined = (source: SelectedSource) =>
    isMeant(source) ? ({ ...source, ...facts } as SelectedSource) : source;
  sharedStore.set(selectedSourceAtom, (selected) => selected && refined(selected));
  sharedStore.set(heldRoomAtom, (held) =>
    held?.source && isMeant(held.source) ? { ...held, source: refined(held.source) } : held,
  );
}

/** The next start can't take it any more. What is presented goes on. */
export function deselectSource(isMeant: SourceTest): void {
  sharedStore.set(selectedSourceAtom, (selected) => (selected && isMeant(selected) ? null : selected));
}

/**
 * The live room shows another file at once. Until the service has confirmed that, viewers may still see the former one,
 * and the page goes back to it if the service refuses.
 */
export function switchInRoom(source: SelectedSource) {
  const { roomId, source: shown, former = shown } = sharedStore.get(heldRoomAtom) ?? {};
  const isLatest = () => {
    const held = sharedStore.get(heldRoomAtom);
    return held?.roomId === roomId && held?.source?.damFile?.assetId === source.damFile?.assetId;
  };
  const setFormer = (next?: SelectedSource) =>
    sharedStore.set(heldRoomAtom, (held) =>
      held?.roomId === roomId && held?.former ? { ...held, former: next } : held,
    );
  reportSwitch();
  setSelectedSource(source);
  setPresentedSource(source, former);
  return {
    /** Of several switches the last one decides: an earlier one is what a refusal goes back to. */
    confirm: () => setFormer(isLatest() ? undefined : source),
    /** Returns false when the presenter has moved on or stopped meanwhile. */
    refuse(): boolean {
      const last = sharedStore.get(heldRoomAtom)?.former;
      if (!isLatest() || !last) return false;
      const isSelected = sharedStore.get(selectedSourceAtom)?.damFile?.assetId === source.damFile?.assetId;
      if (isSelected) setSelectedSource(last);
      setPresentedSource(last);
      return true;
    },
  };
}

/** After a reload the room still shows it. What the presenter has selected since waits for the next start. */
export function resumeSource(roomId: string, source: SelectedSource): void {
  setPublisherRoomId(roomId, source);
  offerSource(source);
}

/** Viewers are about to see it. A start that hasn't taken its source yet takes what is selected by then. */
function isAwaited(get: Getter, isMeant: SourceTest): boolean {
  return get(workAtom).some(({ phase, source = get(selectedSourceAtom) }) => {
    return phase !== "stopping" && source !== null && isMeant(source);
  });
}

function isPresented(get: Getter, isMeant: SourceTest): boolean {
  const source = get(presentedSourceAtom);
  return source !== null && isMeant(source);
}

/** Viewers see it, or are about to. */
export const isSourceInUse = (isMeant: SourceTest): boolean =>
  isAwaited(sharedStore.get, isMeant) || isPresented(sharedStore.get, isMeant);

/** To be called before a file is withdrawn that the presenter hasn't removed: they may be looking at the meeting. */
export function explainWithdrawal(isMeant: SourceTest): void {
  if (isSourceInUse(isMeant)) showPresentedFileRemoved();
}

export interface SourceDeps {
  engine: () => object | undefined;
  dropSelections: (isGone: SourceTest) => Promise<void>;
}

const isNothingUnderWayAtom = atom((get) => !get(isPresentationUnderWayAtom));

/** Decides what the next start goes on with: the capture of a lost connection, and no film that was stopped. */
function endReasonOf(how: SeatEnd["how"], cause?: string): LivePublishEndReason {
  if (how === "refused") return "connection-lost";
  if (how !== "released") return "superseded";
  // Without a cause, the presenter has stopped it from another window.
  return cause ? "seat-released" : "stop";
}

export function createSources(deps: SourceDeps, pipelines: Pipelines, actions: StreamingActions) {
  const warnOfTrace = (error: unknown) =>
    console.warn("[StreamingActions] The presentation of a removed source left a trace:", error);
  const stop = (reason?: LivePublishEndReason, failure?: string): Promise<void> =>
    actions
      .stopStreaming(reason)
      .catch((error: unknown) => (failure ? console.error(failure, error) : warnOfTrace(error)));

  /**
   * Has its pipeline forget a source that is no longer selected: the next status of an engine that still holds it would
   * select it again. What was selected meanwhile stays.
   */
  async function release(pipeline: Pipeline, isGone: SourceTest): Promise<void> {
    deselectSource(isGone);
    const next = sharedStore.get(selectedSourceAtom);
    if (next && pipelines.for(next) === pipeline) return;
    await Promise.resolve(pipeline.release()).catch((error: unknown) => {
      console.warn("[StreamingActions] A removed source could not be released:", error);
    });
    deselectSource(isGone);
  }

  /** The source won't go live. What is live goes on, also if it is this one. Returns whether viewers were about to see it. */
  async function callOff(isMeant: SourceTest): Promise<boolean> {
    const dropped = deps.dropSelections(isMeant);
    const isOnItsWay = isAwaited(sharedStore.get, isMeant);
    deselectSource(isMeant);
    if (isOnItsWay) await actions.takeBack().catch(warnOfTrace);
    // What is opened during a start goes on air once that is live.
    await dropped;
    return isOnItsWay;
  }

  /**
   * Takes a source away that is about to be deleted. Resolves when viewers have been told, with whether it was selected
   * or presented. Whatever else is live goes on.
   */
  async function withdraw(isMeant: SourceTest): Promise<boolean> {
    const selected = sharedStore.get(selectedSourceAtom);
    const { source, former } = sharedStore.get(heldRoomAtom) ?? {};
    const taken = sharedStore.get(workAtom).map((one) => one.source);
    // The test may also fit a source that is selected later, while this waits.
    const gone = [selected, source, former, ...taken].filter((one) => one != null).filter(isMeant);
    const isGone: SourceTest = (one) => gone.some((other) => isSameSource(one, other));
    const isCalledOff = await callOff(isMeant);
    if (gone.length === 0) return false;

    if (!isCalledOff) {
      // A switch away from it can still be refused, and then it is what viewers see.
      await untilTrue(
        atom((get) => {
          const shownBefore = get(heldRoomAtom)?.former;
          const isChanging = get(workAtom).some(({ phase }) => phase !== "starting");
          return !isChanging && !(shownBefore && isGone(shownBefore));
        }),
      );
    }
    const isStopped = isPresented(sharedStore.get, isGone);
    if (isStopped) await stop();
    // A refused switch has selected it again.
    deselectSource(isGone);
    const isSelected = selected !== null && isGone(selected);
    if (isSelected) await release(pipelines.for(selected), isGone);
    return isSelected || isCalledOff || isStopped;
  }

  /** Ends the presentation, if there is one, and selects nothing. What is selected meanwhile stays. */
  async function clear(endPresentation: () => unknown = stop): Promise<void> {
    const selected = sharedStore.get(selectedSourceAtom);
    const gone = [selected, sharedStore.get(presentedSourceAtom)].filter((one) => one !== null);
    const isGone: SourceTest = (source) => gone.some((one) => isSameSource(one, source));
    deselectSource(isGone);
    await endPresentation();
    // The engine may hold a source that the page has lost.
    const holders = new Set([pipelines.for(selected), pipelines.engine]);
    await Promise.all([...holders].map((pipeline) => release(pipeline, isGone)));
  }

  /** The next start can be for another client than the film that is still selected. */
  function dropShownSource(): void {
    if (sharedStore.get(isPresentationUnderWayAtom) || !sharedStore.get(isChoiceDueAtom)) return;
    pipelines.releaseOthers("engine");
    void clear(() => {});
  }
  followAtom(isPresentationUnderWayAtom, () => {
    if (sharedStore.get(isStoppedByHandAtom) || isRestartOverdue()) dropShownSource();
  });
  // After a loss, the same viewers wait for it, but not for ever.
  followAtom(isRestartAwaitedAtom, (isAwaited) => {
    if (!isAwaited) dropShownSource();
  });
  // That wait is a timer, which stands still while the computer sleeps.
  onEachConnection(() => {
    if (isRestartOverdue()) dropShownSource();
  });

  /** Also takes the text watermark away: it belonged to the source. Never fails. */
  async function resetStreaming(): Promise<void> {
    const endReset = beginStreamingReset();
    const text = sharedStore.get(watermarkTextAtom);
    try {
      await clear(() => stop(undefined, "[StreamingActions] Failed to stop streaming during reset:"));
      // Another text is meant for the next source already.
      if (sharedStore.get(watermarkTextAtom) === text) streamingStoreActions.setWatermark("");
      // The engine sends no status when nothing has changed for it.
      await actions.readEngineStatus();
    } finally {
      endReset();
    }
  }

  /**
   * The seat is gone without a decision of the presenter. The console keeps nothing selected that the service has ended;
   * in a meeting it can be started again.
   */
  function end({ how, reason }: Pick<SeatEnd, "how" | "reason">): Promise<void> {
    const isOver = how === "superseded" || how === "released";
    const endReason = endReasonOf(how, reason);
    const failure =
      how === "released"
        ? "[Desktop.useSocketEvents] stopJanusPublishing failed during stream-stopped teardown:"
        : undefined;
    if (isOver && deps.engine()) return clear(() => stop(endReason, failure));
    const ended = stop(endReason, failure);
    if (reason !== "audience_gone") return ended;
    return ended.then(() => untilTrue(isNothingUnderWayAtom)).then(dropShownSource);
  }

  /** Takes in a status of the engine. A publish whose source is gone would show the viewers a frozen frame. */
  function takeStatus(status: StreamingStatus | null): void {
    const isLost = (source: SelectedSource | null | undefined) => source && isLostToEngine(source, status);
    const work = sharedStore.get(workAtom);
    const selected = sharedStore.get(selectedSourceAtom);
    const held = sharedStore.get(heldRoomAtom);
    const isPresentedLost = held?.pipeline === "engine" && isLost(held.source);
    const isStartLost = work.some(({ source = selected }) => isLost(source));
    setStreamingStatus(status);
    // A stop would discard what a switch is about to show. The status is read again after it.
    if (work.some(({ phase }) => phase !== "starting") || !(isPresentedLost || isStartLost)) return;
    if (isPresentedLost && held?.source?.type === "window") showPresentedWindowClosed();
    if (isPresentedLost && held?.source?.type === "screen") showPresentedScreenGone();
    if (isPresentedLost && held?.source?.type === "premiere") showPresentedPremiereGone();
    // The presenter hasn't pressed Stop.
    void stop("error", "[DesktopContent] Failed to stop streaming after source cleared:");
  }

  return { callOff, withdraw, resetStreaming, clearSource: resetStreaming, end, takeStatus };
}
