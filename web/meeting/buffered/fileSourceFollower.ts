import { streamNameFromFile } from "../../lib/fileNames";
import { detectHardwareDrm } from "../../platform/hardwareDrm";
import type { DAMClient, DAMStreamData } from "../../playback/sync/damClient";
import { acceptDurationUpdate } from "../../playback/sync/frameMath";
import type { PlaybackRecordChannel } from "../../playback/sync/playbackRecordChannel";
import { serverNow } from "../../playback/sync/serverClock";
import type { DamMetadata } from "../../realtime/events/files";
import { PlaybackCommand } from "../../stores/vocabulary";
import { mergeManifestUrls, selectManifestUrls } from "./manifestUrls";
import { RecordFollower } from "./recordFollower";
import type { StaleSourceTracker } from "./staleSourceTracker";
import { fileSourceData } from "./streamData";

export interface FileSourceDeps {
  /** Asks the service anew for the file that the room presents. */
  fetchFile(): Promise<DamMetadata | undefined>;
  records: PlaybackRecordChannel;
  tracker: StaleSourceTracker;
  onClientChanged(): void;
}

/** Gives the client of a buffered file what its room presents: source changes and fresh URLs. */
export class FileSourceFollower {
  private fairplayPending: boolean;
  private sourceChanges = 0;
  private readonly recordFollower: RecordFollower;
  private isStopped = false;

  constructor(
    private readonly client: DAMClient,
    file: DamMetadata,
    private readonly deps: FileSourceDeps,
  ) {
    this.fairplayPending = selectManifestUrls(file).fairplayPending;
    this.recordFollower = new RecordFollower(client, file, {
      refreshUrls: () => this.refreshUrls(),
      records: deps.records,
      tracker: deps.tracker,
    });
  }

  followRecord(): void {
    this.recordFollower.watchRecord();
  }

  stop(): void {
    this.isStopped = true;
    this.recordFollower.stopRecordWatch();
  }

  /** Returns false for a change that a later one has overtaken. */
  takeSourceChange(file: DamMetadata, epoch: number | undefined): boolean {
    const { client } = this;
    if (epoch !== undefined && this.recordFollower.hasOvertaken(file.assetId, epoch)) {
      const assetId = streamNameFromFile(file.assetId);
      this.deps.tracker.droppedInfo(client.roomId, "source_changed_late", { epoch, assetId });
      return false;
    }
    this.sourceChanges += 1;
    const choice = selectManifestUrls(file);
    this.fairplayPending = choice.fairplayPending;
    const start = { action: PlaybackCommand.PAUSE, videoTime: 0, updatedAt: serverNow() };
    client.updateStream({ ...fileSourceData(file, choice), ...start }, true);
    this.recordFollower.noteSourceChange(epoch);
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
        const { epoch, assetId } = this.recordFollower.record ?? {};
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
    const update = fileSourceData(file, choice);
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
    if (!isSameAsset) this.recordFollower.startOver();
  }

  private update(data: DAMStreamData): void {
    this.client.updateStream(data);
    this.deps.onClientChanged();
  }

  private plays(assetId: string): boolean {
    return this.client.getDAMStreamData().assetId === assetId;
  }
}
