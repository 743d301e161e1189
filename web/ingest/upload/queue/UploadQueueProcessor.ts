import { backoffMs } from "../../../lib/backoff";
import { isSameName } from "../../../lib/fileNames";
import { isFileRefusal } from "../../../media/chunks/ingestVerdict";
import { FileChangedError } from "../../../media/container/sourceAnalysisError";
import { drmActiveAtom, drmAtStartAtom, protectionSyncedAtom } from "../../../policy/securityState";
import { onEachConnection } from "../../../realtime/socket";
import { atom, sharedStore, untilTrue } from "../../../stores/sharedStore";
import {
  currentUploadAtom,
  isSendingAtom,
  type UploadFile,
  type UploadQueueItem,
  uploadOutageAtom,
  uploadQueueAtom,
  uploadsAtom,
} from "../../../stores/uploadQueueState";
import { hasEnded, type Outage, type Stop } from "../../../stores/uploadRules";
import { DamType, SourceType } from "../../../stores/vocabulary";
import { offerSource } from "../../../streaming/sources";
import { streamingStoreActions } from "../../../streaming/store/streamingStoreActions";
import { toast } from "../../../ui/toast";
import { refusalText } from "../../refusalText";
import { followPresentedFilm } from "../engine/followPresentedFilm";
import type { HlsSegmenter } from "../engine/HlsSegmenter";
import { beginUploadAnalytics, endStallTracking, trackUploadFailure } from "../engine/uploadAnalytics";
import { UploadStalledError } from "../engine/uploadWatchdog";
import { keepUploadRecords } from "../resume/keepUploadRecords";
import { ReadGrant } from "../resume/ReadGrant";
import { outageOf, whyStopped } from "../transport/whyStopped";
import { followDrmRule } from "./followDrmRule";
import { followMissingFiles, isBusyElsewhere } from "./missingFiles";
import { stayAwakeForUploads } from "./stayAwakeForUploads";
import { followUnsentRemovals } from "./unsentRemovals";
import { isUnderWay, uploadQueue } from "./uploadQueue";

const FIRST_PAUSE_MS = 1_000;
const MAX_PAUSE_MS = 30_000;

export interface UploadEngine {
  check: HlsSegmenter["check"];
  start: HlsSegmenter["startSegmentation"];
  /** Ends the run. The next one of this file continues from what is stored. */
  pause(): void;
  /** Drops all that is kept of an upload that has left the queue. */
  cleanup(assetId: string): void;
}

/** Changes with the upload whose turn it is, and with each press on its row. */
const wantedRunAtom = atom((get) => {
  const { id, pressedAt = 0 } = get(currentUploadAtom) ?? {};
  return id && `${id} ${pressedAt}`;
});

/** Runs the engine on the upload that `currentUploadAtom` names, and rests between two tries. Decides nothing itself. */
export class UploadQueueProcessor {
  private engine: UploadEngine | undefined;
  private running: { id: string; file: UploadFile; hasFailed: boolean } | undefined;
  private listed = new Set<string>();
  /** Of the uploads that have begun: their segments when the last run failed. */
  private readonly confirmed = new Map<string, number>();
  /** Runs in a row that stored nothing. */
  private failures = 0;
  private pause: ReturnType<typeof setTimeout> | undefined;

  /** Returns the stop function. */
  run(engine: UploadEngine): () => void {
    this.engine = engine;
    const ending = new AbortController();
    const ends = [
      sharedStore.sub(isSendingAtom, () => {
        if (!sharedStore.get(isSendingAtom)) return;
        for (const { id } of sharedStore.get(uploadsAtom)) uploadQueue.tell(id, { type: "wentLive" });
      }),
      sharedStore.sub(uploadQueueAtom, () => this.followList()),
      sharedStore.sub(wantedRunAtom, this.wake),
      onEachConnection(this.wake),
      followMissingFiles((id) => this.tellStop(id, "changed", new FileChangedError())),
      stayAwakeForUploads(),
      keepUploadRecords(),
      followUnsentRemovals(),
      followPresentedFilm(),
      followDrmRule(),
    ];
    const onOnline = () => {
      noteOutage(null);
      this.wake();
    };
    window.addEventListener("online", onOnline, { signal: ending.signal });
    window.addEventListener("offline", () => noteOutage("network"), { signal: ending.signal });
    uploadQueue.registerAbortCallback(this.cancelCurrentUpload);
    this.followList();
    this.wake();
    return () => {
      for (const end of ends) end();
      ending.abort();
      uploadQueue.registerAbortCallback(null);
      clearTimeout(this.pause);
      this.endRun();
    };
  }

  private readonly cancelCurrentUpload = (): void => {
    const current = sharedStore.get(currentUploadAtom);
    if (current) void uploadQueue.discardUpload(current);
  };

  readonly onPlaybackReady = (): void => {
    const item = uploadQueue.getItemById(this.running?.id ?? "");
    // A later run finds it presentable already, and would bring back what was deselected since.
    if (item?.status !== "queued") return;
    const damFile = { assetId: item.id, name: item.fileName, damType: DamType.LOCAL };
    if (!offerSource({ type: SourceType.DAM, damFile })) return;
    streamingStoreActions.setPlaybackState({
      currentTime: 0,
      duration: 0,
      isPlaying: false,
      isLooping: false,
    });
  };

  /** The run has ended by then. */
  readonly onError = async (error: unknown, confirmedSegments: number): Promise<void> => {
    const { running } = this;
    if (!running) return;
    running.hasFailed = true;
    const { id, file } = running;
    const why = await whyStopped(error, file);
    if (this.running !== running) return;
    this.endRun();
    const hasStored = confirmedSegments > (this.confirmed.get(id) ?? 0);
    if (hasStored) this.confirmed.set(id, confirmedSegments);
    this.failures = hasStored ? 0 : this.failures + 1;
    if (error instanceof UploadStalledError)
      console.warn("[UploadQueue] upload stalled — restarting it:", why, error);
    else console.warn("[UploadQueue] ❌ Progressive HLS error:", why, error);
    noteOutage(why === "outage" ? outageOf(error) : null);
    if (why === "outage" || why === "fault") this.rest();
    // Last, as it may start another film.
    this.tellStop(id, why, error, hasStored);
  };

  /** A film that can't be uploaded is refused when it is added, and not in its turn, when perhaps nobody is there. */
  private async check({ id, file, resume }: UploadQueueItem): Promise<void> {
    // One from before a reload was checked then. On a drive that doesn't answer, several reads at once would keep the
    // desktop process from reading any file.
    if (!file || resume) return;
    const error = await this.engine?.check(file).catch((reason: unknown) => reason);
    if (!error) return;
    const why = await whyStopped(error, file);
    const item = uploadQueue.getItemById(id);
    // Its run can have told it already.
    if (!item || hasEnded(item)) return;
    console.warn(`[UploadQueue] an added file can't be uploaded (${why}):`, error);
    if (why === "refused") {
      beginUploadAnalytics(id, file, { resume: false, drm: sharedStore.get(drmActiveAtom) });
      trackUploadFailure(id, error, file.name);
    }
    this.tellStop(id, why, error);
  }

  private tellStop(id: string, why: Stop, error: unknown, hasStored?: boolean): void {
    const text = refusalText(error);
    if (why === "refused" || why === "changed") {
      endStallTracking(id, "failed");
      if (isFileRefusal(error))
        toast.error("Can't upload this file", text, { group: "hls-upload-codec-reject" });
      else toast.error("Upload failed", text, { group: "hls-upload-error" });
    }
    uploadQueue.tell(id, { type: "stopped", why, error: text, hasStored });
    // It isn't tried again by itself.
    if (uploadQueue.getItemById(id)?.waitsFor === "press")
      toast.error("Upload failed", text, { group: "hls-upload-error" });
  }

  private rest(): void {
    clearTimeout(this.pause);
    const pauseMs = this.failures === 0 ? 0 : backoffMs(this.failures, FIRST_PAUSE_MS, MAX_PAUSE_MS);
    this.pause = setTimeout(this.wake, pauseMs);
  }

  /** Ends the rest: it is over, the network is back, or somebody wants a film. */
  private readonly wake = (): void => {
    clearTimeout(this.pause);
    const current = sharedStore.get(currentUploadAtom);
    if (this.running?.id !== current?.id) this.endRun();
    if (current?.file && !this.running) void this.start(current, current.file);
  };

  private endRun(): void {
    if (this.running) this.engine?.pause();
    this.running = undefined;
  }

  private followList(): void {
    const former = this.listed;
    this.listed = new Set(sharedStore.get(uploadQueueAtom).map(({ id }) => id));
    for (const item of sharedStore.get(uploadsAtom)) if (!former.has(item.id)) void this.check(item);
    for (const id of former) {
      if (this.listed.has(id)) continue;
      if (this.running?.id === id) this.endRun();
      this.confirmed.delete(id);
      endStallTracking(id, "failed");
      this.engine?.cleanup(id);
      ReadGrant.find(id)?.releaseReadGrant();
    }
  }

  private hasBegun(item: UploadQueueItem): boolean {
    return this.confirmed.has(item.id) || isUnderWay(item) || (item.resume?.segments.length ?? 0) > 0;
  }

  /** This page has begun to upload a film of this name: this one, or another cut. To the service, a failed one still runs. */
  private isOwnName(name: string): boolean {
    return sharedStore
      .get(uploadsAtom)
      .some((one) => one.status !== "completed" && isSameName(one.fileName, name) && this.hasBegun(one));
  }

  private async start(item: UploadQueueItem, file: UploadFile): Promise<void> {
    const { id, fileName, resume, useDrm } = item;
    const running = { id, file, hasFailed: false };
    this.running = running;
    // After a reload, a film that hadn't begun can be back before the page knows what its workspace protects.
    if (useDrm === undefined) await untilTrue(protectionSyncedAtom);
    if (this.running !== running) return;
    const hasBegun = this.hasBegun(item);
    // The service knows uploads by their names, and this page's own ones, too. During an outage the engine would only
    // wait for FFmpeg's files.
    if (!item.takesOver && !this.isOwnName(fileName)) {
      const isBusy = await isBusyElsewhere(fileName).catch((error) => this.onError(error, 0));
      if (this.running !== running) return;
      if (isBusy) {
        this.endRun();
        toast.info(`"${fileName}" is already being uploaded or processed.`, { group: `upload-busy:${id}` });
        return uploadQueue.tell(id, { type: "stopped", why: "page" });
      }
    }
    if (!hasBegun) this.confirmed.set(id, 0);
    const atStart = sharedStore.get(drmAtStartAtom);
    if (useDrm === undefined) uploadQueue.updateItem(id, atStart);
    await this.engine
      ?.start(file, id, resume, { drmEnabled: useDrm ?? atStart.useDrm })
      .catch((error: unknown) => {
        console.error("[UploadQueue] ❌ Failed to start progressive HLS:", error);
        return this.onError(error, 0);
      });
    // Neither complete nor failed: the engine was stopped from outside.
    if (this.running === running && !running.hasFailed) {
      this.endRun();
      this.failures += 1;
      this.rest();
    }
  }
}

const noteOutage = (outage: Outage | null) => sharedStore.set(uploadOutageAtom, outage);
