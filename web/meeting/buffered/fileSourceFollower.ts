import { delay } from "../../lib/delay";
import { streamNameFromFile } from "../../lib/fileNames";
import { isFiniteNumber } from "../../lib/numbers";
import { detectHardwareDrm } from "../../platform/hardwareDrm";
import { type DAMClient, type DAMStreamData, hasWindowEnd } from "../../playback/sync/damClient";
import { acceptDurationUpdate } from "../../playback/sync/frameMath";
import { isHlsFileRecord, isRecordForPlayerAsset } from "../../playback/sync/playbackRecord";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { damPlaybackStateAtom } from "../../playback/sync/playbackState";
import { serverNow } from "../../playback/sync/serverClock";
import type { DamMetadata } from "../../realtime/events/files";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { sharedStore } from "../../stores/sharedStore";
import { DamType, PlaybackCommand } from "../../stores/vocabulary";
import { mergeManifestUrls, selectManifestUrls } from "./manifestUrls";
import type { StaleSourceTracker } from "./staleSourceTracker";
import { fileSourceData } from "./streamData";

const REFETCH_DELAY_MS = 4000;
const REFETCH_ROUNDS = 3;
const SEAL_REFRESH_DELAY_MS = 2000;
const SEAL_REFRESH_ROUNDS = 6;
/** Progressive information from this long before the watch response's position is already part of it. */
const PROGRESSIVE_MARGIN_MS = 2000;

/** "record": the record names another asset than the client. "stage": the player still shows the previous one. */
type Disagreement = "record" | "stage";

export interface FileSourceDeps {
  /** Asks the service anew for the file that the room presents. */
  fetchFile(): Promise<DamMetadata | undefined>;
  tracker: StaleSourceTracker;
  onClientChanged(): void;
}

/** Keeps the client of a buffered file in step with its room: source changes, refreshed URLs and the record. */
export class FileSourceFollower {
  private fairplayPending: boolean;
  private sourceChanges = 0;
  /** The epoch of the last record handled, and the time of the last progressive information applied in it. */
  private progress: { epoch?: number; atServerMs?: number } = {};
  private readonly progressFloor: number;
  private recordWatch: { channel: PlaybackRecordChannel; stop(): void } | undefined;
  private readonly refetchTimers = new Map<Disagreement, ReturnType<typeof setTimeout>>();
  private readonly sealRefreshes = { running: new Set<string>(), done: new Set<string>() };
  private isStopped = false;

  constructor(
    private readonly client: DAMClient,
    file: DamMetadata,
    private readonly deps: FileSourceDeps,
  ) {
    this.fairplayPending = selectManifestUrls(file).fairplayPending;
    const { progressiveAtServerMs, updatedAt } = file.playbackState ?? {};
    const hasLocalPosition = client.getDAMStreamData().localPlaylistPosition !== undefined;
    this.progressFloor =
      hasLocalPosition && isFiniteNumber(progressiveAtServerMs)
        ? progressiveAtServerMs
        : (updatedAt ?? Number.NEGATIVE_INFINITY) - PROGRESSIVE_MARGIN_MS;
  }

  /** Follows the room's record on this channel, instead of the previous one. */
  watchRecord(channel: PlaybackRecordChannel): void {
    if (this.recordWatch?.channel === channel) return;
    this.stopRecordWatch();
    const { roomId } = this.client;
    const unwatch = channel.watch(roomId);
    const unsubscribe = channel.store(roomId).subscribe(({ record }) => this.handleRoomRecord(record));
    const stop = () => {
      unsubscribe();
      unwatch();
    };
    this.recordWatch = { channel, stop };
    this.handleHeldRecord();
  }

  stop(): void {
    this.isStopped = true;
    this.stopRecordWatch();
  }

  /** Returns false for a change that a later one has overtaken. */
  takeSourceChange(file: DamMetadata, epoch: number | undefined): boolean {
    const { client } = this;
    if (
      epoch !== undefined &&
      (this.hasPassed(epoch) || (this.plays(file.assetId) && this.hasReached(epoch)))
    ) {
      const assetId = streamNameFromFile(file.assetId);
      this.deps.tracker.droppedInfo(client.roomId, "source_changed_late", { epoch, assetId });
      return false;
    }
    this.sourceChanges += 1;
    const choice = selectManifestUrls(file);
    this.fairplayPending = choice.fairplayPending;
    const start = { action: PlaybackCommand.PAUSE, videoTime: 0, updatedAt: serverNow() };
    client.updateStream({ ...fileSourceData(file, choice), ...start }, true);
    this.cancelRefetches();
    if (this.recordOfClient()) this.deps.tracker.matched(client.roomId);
    this.sealRefreshes.done.clear();
    this.progress = { epoch };
    this.handleHeldRecord();
    this.deps.onClientChanged();
    if (file.drmConfig?.hardwareDrm) void this.chooseManifestAgain(file, choice.manifestUrls?.high);
    return true;
  }

  /** The check of this device's hardware DRM may still have been running when the manifest was chosen. */
  private async chooseManifestAgain(file: DamMetadata, chosenUrl: string | undefined): Promise<void> {
    const { sourceChanges } = this;
    await detectHardwareDrm();
    const { manifestUrls } = selectManifestUrls(file);
    if (this.isStopped || sourceChanges !== this.sourceChanges || manifestUrls?.high === chosenUrl) return;
    this.update({ manifestUrls });
  }

  takeSprites(assetId: string, sprites: Pick<DAMStreamData, "spriteUrl" | "vttUrl">): void {
    if (this.plays(assetId)) this.update(sprites);
  }

  takeDuration(assetId: string, candidate: number, isFinal: boolean): void {
    const duration = acceptDurationUpdate(this.client.getDuration(), candidate, isFinal);
    if (this.plays(assetId) && duration !== undefined) this.update({ duration });
  }

  /** Fetches the FairPlay manifest if the client still lacks it, for any asset or only for the given one. */
  refreshIfFairplayPending(assetId?: string): void {
    if (this.fairplayPending && (assetId === undefined || this.plays(assetId))) void this.refreshUrls();
  }

  /** Never rejects. */
  async refreshUrls(): Promise<void> {
    const { client, sourceChanges } = this;
    const { roomId } = client;
    console.info(`[DAM] refreshClientUrls: re-minting URLs for room ${roomId}`);
    try {
      const file = await this.deps.fetchFile();
      if (!file || this.isStopped) return;
      if (sourceChanges === this.sourceChanges) {
        this.applyRefresh(file);
      } else {
        const { epoch, assetId } = this.heldRecord() ?? {};
        this.deps.tracker.droppedInfo(roomId, "refresh_after_switch", { epoch, assetId });
      }
    } catch (error) {
      console.error(`[useDAMConnection] Failed to refresh URLs for room ${roomId}:`, error);
    } finally {
      client.setIsProcessing(false);
      this.deps.onClientChanged();
    }
  }

  private applyRefresh(file: DamMetadata): void {
    const current = this.client.getDAMStreamData();
    const isSameAsset = this.plays(file.assetId);
    const choice = selectManifestUrls(file);
    this.fairplayPending = choice.fairplayPending;
    const update = { ...fileSourceData(file, choice), localPlaylistPosition: current.localPlaylistPosition };
    if (isSameAsset) {
      // They may have come as an event, of which the response knows nothing.
      update.spriteUrl = file.spriteUrl ?? undefined;
      update.vttUrl = file.vttUrl ?? undefined;
      if (current.manifestUrls && update.manifestUrls) {
        update.manifestUrls = mergeManifestUrls(current.manifestUrls, update.manifestUrls);
      }
      // Another configuration object would restart the player for nothing.
      if (!choice.usePreview) update.drmConfig = current.drmConfig ?? update.drmConfig;
    }
    const state = file.playbackState;
    if (state?.updatedAt && state.updatedAt >= (current.updatedAt ?? 0)) {
      update.action = state.action ?? undefined;
      update.videoTime = state.videoTime ?? undefined;
      update.updatedAt = state.updatedAt;
    }
    this.client.updateStream(update, true);
    if (isSameAsset) return;
    this.progress = {};
    this.handleHeldRecord();
  }

  private handleHeldRecord(): void {
    const record = this.heldRecord();
    if (record) this.handleRoomRecord(record);
  }

  private handleRoomRecord(record: PlaybackRecord): void {
    const { client } = this;
    const { tracker } = this.deps;
    if (!isHlsFileRecord(record)) return;
    const disagree = (kind: Disagreement, playing = "") => {
      const { assetId: recordAssetId, epoch, seekId } = record;
      tracker.mismatch(client.roomId, {
        recordAssetId,
        playingAssetId: streamNameFromFile(playing),
        epoch,
        seekId,
      });
      this.scheduleRefetch(kind);
    };
    const { assetId, damType, manifestUrls } = client.getDAMStreamData();
    if (!isRecordForPlayerAsset(record, client)) {
      disagree("record", assetId);
      return;
    }
    this.cancelRefetches();
    if (this.playerShowsOtherAsset(record)) disagree("stage", this.playerAssetId());
    else tracker.matched(client.roomId);

    if (damType !== DamType.MEDIAPACKAGE) this.applyProgressive(record);
    else if (record.sealed && assetId && !hasWindowEnd(manifestUrls?.high))
      void this.refreshUntilSealed(assetId);
  }

  /** Moves the client to where the uploader's seek landed in the playlist of a file that is still growing. */
  private applyProgressive(record: PlaybackRecord): void {
    const { client } = this;
    const { epoch, assetId, seekId, progressive } = record;
    const handledEpoch = this.progress.epoch ?? epoch;
    if (epoch < handledEpoch) return;
    const appliedAt = epoch > handledEpoch ? undefined : this.progress.atServerMs;
    const isFresh =
      progressive && progressive.atServerMs > Math.max(appliedAt ?? this.progressFloor, this.progressFloor);
    this.progress = { epoch, atServerMs: isFresh ? progressive.atServerMs : appliedAt };
    if (!isFresh || record.sealed || client.isComplete) return;
    if (progressive.seekId && seekId && progressive.seekId !== seekId) {
      const details = { epoch, assetId, seekId, droppedSeekId: progressive.seekId };
      this.deps.tracker.droppedInfo(client.roomId, "resolve_old_seek", details);
      return;
    }
    if (this.recordWatch?.channel.isOwnProgressive(client.roomId, epoch)) return;
    const seek = {
      action: PlaybackCommand.SEEK,
      videoTime: progressive.assetPos,
      updatedAt: serverNow(),
      localPlaylistPosition: progressive.localPos,
      isLooping: record.loop,
    };
    client.updateStream(seek, true);
  }

  private scheduleRefetch(kind: Disagreement, round = 1): void {
    if (this.refetchTimers.has(kind)) return;
    const run = () => {
      this.refetchTimers.delete(kind);
      void this.refetch(kind, round);
    };
    this.refetchTimers.set(kind, setTimeout(run, REFETCH_DELAY_MS));
  }

  private async refetch(kind: Disagreement, round: number): Promise<void> {
    const { roomId } = this.client;
    const { tracker } = this.deps;
    if (!this.stillDisagrees(kind)) return;
    tracker.stuck(roomId, round);
    const named = this.heldRecord()?.assetId;
    console.warn(
      kind === "stage"
        ? `[DAM] stage still shows asset ${this.playerAssetId()} under record ${named}: re-fetching room ${roomId}`
        : `[DAM] record names asset ${named} with no source change: re-fetching room ${roomId}`,
    );
    await this.refreshUrls();
    // The player takes up the refreshed data when it has rendered.
    if (kind === "stage") await delay(0);
    if (!this.stillDisagrees(kind)) return;
    if (round < REFETCH_ROUNDS) this.scheduleRefetch(kind, round + 1);
    else tracker.gaveUp(roomId);
  }

  /** Tells the tracker when the disagreement has healed. */
  private stillDisagrees(kind: Disagreement): boolean {
    const record = this.heldRecord();
    if (!record) return false;
    if (!isRecordForPlayerAsset(record, this.client)) return kind === "record";
    if (kind === "stage" && this.playerShowsOtherAsset(record)) return true;
    this.deps.tracker.matched(this.client.roomId);
    return false;
  }

  /** A sealed channel plays to its end only from URLs that name that end. */
  private async refreshUntilSealed(assetId: string): Promise<void> {
    const { running, done } = this.sealRefreshes;
    if (running.has(assetId) || done.has(assetId)) return;
    running.add(assetId);
    done.add(assetId);
    const isWaiting = () =>
      !this.isStopped &&
      this.plays(assetId) &&
      !hasWindowEnd(this.client.getDAMStreamData().manifestUrls?.high);
    for (let round = 0; round < SEAL_REFRESH_ROUNDS && isWaiting(); round++) {
      await this.refreshUrls();
      if (isWaiting()) await delay(SEAL_REFRESH_DELAY_MS);
    }
    if (isWaiting())
      console.warn(`[DAM] seal refresh: URLs never carried a VOD window for room ${this.client.roomId}`);
    running.delete(assetId);
  }

  private stopRecordWatch(): void {
    this.recordWatch?.stop();
    this.recordWatch = undefined;
    this.cancelRefetches();
    this.deps.tracker.forget(this.client.roomId);
  }

  private cancelRefetches(): void {
    for (const timer of this.refetchTimers.values()) clearTimeout(timer);
    this.refetchTimers.clear();
  }

  private update(data: DAMStreamData): void {
    this.client.updateStream(data);
    this.deps.onClientChanged();
  }

  private plays(assetId: string): boolean {
    return this.client.getDAMStreamData().assetId === assetId;
  }

  private heldRecord(): PlaybackRecord | undefined {
    return this.recordWatch?.channel.get(this.client.roomId) ?? undefined;
  }

  private recordOfClient(): PlaybackRecord | undefined {
    const record = this.heldRecord();
    return record && isRecordForPlayerAsset(record, this.client) ? record : undefined;
  }

  private hasReached(epoch: number): boolean {
    return [this.recordOfClient()?.epoch, this.progress.epoch].some(
      (known) => known !== undefined && known >= epoch,
    );
  }

  private hasPassed(epoch: number): boolean {
    return Math.max(this.heldRecord()?.epoch ?? epoch, this.progress.epoch ?? epoch) > epoch;
  }

  private playerShowsOtherAsset({ assetId }: PlaybackRecord): boolean {
    const shown = this.playerAssetId();
    return shown !== undefined && streamNameFromFile(shown) !== assetId;
  }

  private playerAssetId(): string | undefined {
    const state = sharedStore.get(damPlaybackStateAtom);
    return state?.roomId === this.client.roomId ? state.playerAssetId : undefined;
  }
}
