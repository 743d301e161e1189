import { delay } from "../../lib/delay";
import { streamNameFromFile } from "../../lib/fileNames";
import { type DAMClient, isClosedPlaylistUrl } from "../../playback/sync/damClient";
import { isHlsFileRecord, isRecordForPlayerAsset } from "../../playback/sync/playbackRecord";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import type { DamMetadata } from "../../realtime/events/files";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { DamType } from "../../stores/vocabulary";
import type { StaleSourceTracker } from "./staleSourceTracker";

const REFETCH_DELAY_MS = 4000;
const REFETCH_ROUNDS = 3;
const SEAL_REFRESH_DELAY_MS = 2000;
const SEAL_REFRESH_ROUNDS = 6;
/** News of an upload from this long before the watch response's position are already part of it. */
const PROGRESSIVE_MARGIN_MS = 2000;

/** "record": the record names another asset than the client. "stage": the player still shows the previous one. */
type Disagreement = "record" | "stage";

/** The latest record or source change that was handled, and the latest news of an upload. */
interface Progress {
  epoch?: number;
  /** Server time. */
  progressiveAtMs?: number;
}

export interface RecordFollowerDeps {
  /** Asks the service anew for the client's file. Never rejects. */
  refreshUrls(): Promise<void>;
  records: PlaybackRecordChannel;
  tracker: StaleSourceTracker;
}

/**
 * Compares the room's record with the client of a buffered file. Where the client has fallen behind, it is moved, or its
 * URLs are refreshed.
 */
export class RecordFollower {
  /** While the room's record is followed. */
  private endWatch: (() => void) | undefined;
  private progress: Progress = {};
  /** Server time. News of an upload from before it are older than this viewer's visit. */
  private readonly progressFloorMs: number;
  private readonly refetchTimers = new Map<Disagreement, ReturnType<typeof setTimeout>>();
  private readonly sealRefreshes = { running: new Set<string>(), done: new Set<string>() };

  constructor(
    private readonly client: DAMClient,
    { playbackState }: DamMetadata,
    private readonly deps: RecordFollowerDeps,
  ) {
    const { localPlaylistPosition, progressiveAtServerMs, updatedAt } = playbackState ?? {};
    this.progressFloorMs =
      (localPlaylistPosition == null ? undefined : progressiveAtServerMs) ??
      (updatedAt ?? 0) - PROGRESSIVE_MARGIN_MS;
  }

  /** The room's latest record, while it is followed. */
  get record(): PlaybackRecord | undefined {
    return (this.endWatch && this.deps.records.get(this.client.roomId)) ?? undefined;
  }

  watchRecord(): void {
    const { records } = this.deps;
    const { roomId } = this.client;
    const unwatch = records.watch(roomId);
    const unsubscribe = records.store(roomId).subscribe(({ record }) => this.handleRoomRecord(record));
    this.endWatch = () => {
      unsubscribe();
      unwatch();
    };
    this.handleHeldRecord();
  }

  stopRecordWatch(): void {
    this.endWatch?.();
    this.endWatch = undefined;
    this.cancelRefetches();
    this.deps.tracker.forget(this.client.roomId);
  }

  /** Whether a change to this asset comes too late: the same one, or a later one, is known already. */
  hasOvertaken(assetId: string, epoch: number): boolean {
    const handled = this.progress.epoch;
    if (Math.max(this.record?.epoch ?? epoch, handled ?? epoch) > epoch) return true;
    if (this.client.getDAMStreamData().assetId !== assetId) return false;
    return [this.recordOfClient()?.epoch, handled].some((known) => known !== undefined && known >= epoch);
  }

  /** The client has the asset of a source change. */
  noteSourceChange(epoch: number | undefined): void {
    this.cancelRefetches();
    if (this.recordOfClient()) this.deps.tracker.matched(this.client.roomId);
    this.sealRefreshes.done.clear();
    this.startOver(epoch);
  }

  /** The client has another asset. */
  startOver(epoch?: number): void {
    this.progress = { epoch };
    this.handleHeldRecord();
  }

  private handleHeldRecord(): void {
    if (this.record) this.handleRoomRecord(this.record);
  }

  private handleRoomRecord(record: PlaybackRecord): void {
    const { client } = this;
    const { tracker } = this.deps;
    if (!isHlsFileRecord(record)) return;
    const noteMismatch = (playing = "") => {
      const { assetId: recordAssetId, epoch, seekId } = record;
      tracker.mismatch(client.roomId, {
        recordAssetId,
        playingAssetId: streamNameFromFile(playing),
        epoch,
        seekId,
      });
    };
    const { assetId, damType, manifestUrls } = client.getDAMStreamData();
    if (!isRecordForPlayerAsset(record, client)) {
      noteMismatch(assetId);
      this.refetchWhileRecordNamesOtherAsset();
      return;
    }
    this.cancelRefetches();
    if (this.playerShowsOtherAsset(record)) {
      noteMismatch(client.playerAssetId);
      this.refetchWhileStageShowsOldAsset();
    } else {
      tracker.matched(client.roomId);
    }

    this.noteProgress(record);
    const isSealedChannel = damType === DamType.MEDIAPACKAGE && record.sealed;
    if (isSealedChannel && assetId && !isClosedPlaylistUrl(manifestUrls?.high))
      void this.refreshUntilSealed(assetId);
  }

  /** Counts news of an upload that are for an earlier seek than the room's. */
  private noteProgress({ epoch, assetId, seekId, sealed, progressive }: PlaybackRecord): void {
    const handledEpoch = this.progress.epoch ?? epoch;
    if (epoch < handledEpoch) return;
    const knownAtMs = epoch > handledEpoch ? undefined : this.progress.progressiveAtMs;
    const isNews =
      progressive != null && progressive.atServerMs > Math.max(knownAtMs ?? 0, this.progressFloorMs);
    this.progress = { epoch, progressiveAtMs: isNews ? progressive.atServerMs : knownAtMs };
    const { roomId, isVODMode } = this.client;
    const isInChannel = this.client.getDAMStreamData().damType === DamType.MEDIAPACKAGE;
    if (!isNews || sealed || isVODMode || isInChannel || !progressive.seekId || !seekId) return;
    if (progressive.seekId === seekId) return;
    const details = { epoch, assetId, seekId, droppedSeekId: progressive.seekId };
    this.deps.tracker.droppedInfo(roomId, "resolve_old_seek", details);
  }

  private refetchWhileStageShowsOldAsset(attempt = 1): void {
    this.scheduleRefetch("stage", attempt);
  }

  private refetchWhileRecordNamesOtherAsset(attempt = 1): void {
    this.scheduleRefetch("record", attempt);
  }

  private scheduleRefetch(kind: Disagreement, round: number): void {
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
    const named = this.record?.assetId;
    console.warn(
      kind === "stage"
        ? `[DAM] stage still shows asset ${this.client.playerAssetId} under record ${named}: re-fetching room ${roomId}`
        : `[DAM] record names asset ${named} with no source change: re-fetching room ${roomId}`,
    );
    await this.deps.refreshUrls();
    // The player takes up the refreshed data when it has rendered.
    if (kind === "stage") await delay(0);
    if (!this.stillDisagrees(kind)) return;
    if (round < REFETCH_ROUNDS) this.scheduleRefetch(kind, round + 1);
    else tracker.gaveUp(roomId);
  }

  /** Tells the tracker when the disagreement has healed. */
  private stillDisagrees(kind: Disagreement): boolean {
    const { record } = this;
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
    const isWaiting = () => {
      const current = this.client.getDAMStreamData();
      return (
        this.endWatch !== undefined &&
        current.assetId === assetId &&
        !isClosedPlaylistUrl(current.manifestUrls?.high)
      );
    };
    for (let round = 0; round < SEAL_REFRESH_ROUNDS && isWaiting(); round++) {
      await this.deps.refreshUrls();
      if (isWaiting()) await delay(SEAL_REFRESH_DELAY_MS);
    }
    if (isWaiting())
      console.warn(`[DAM] seal refresh: URLs never carried a VOD window for room ${this.client.roomId}`);
    running.delete(assetId);
  }

  private cancelRefetches(): void {
    for (const timer of this.refetchTimers.values()) clearTimeout(timer);
    this.refetchTimers.clear();
  }

  private recordOfClient(): PlaybackRecord | undefined {
    const { record } = this;
    return record && isRecordForPlayerAsset(record, this.client) ? record : undefined;
  }

  private playerShowsOtherAsset({ assetId }: PlaybackRecord): boolean {
    const shown = this.client.playerAssetId;
    return shown !== undefined && streamNameFromFile(shown) !== assetId;
  }
}
