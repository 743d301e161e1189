import { isDrmMediaPackageAsset } from "../../../analytics/drmAssets";
import {
  type ChannelAnalytics,
  type ChannelProbe,
  mediaPackageApi,
  SegmentRefusedError,
} from "../../../api/mediaPackageApi";
import { delay } from "../../../lib/delay";
import { errorMessage } from "../../../lib/errorMessage";
import { RequestFailure, retryWithDelays } from "../../../lib/retry";
import type { MediaPackageItem } from "../../../stores/uploadQueueState";
import { ENDLIST, extinfDurations } from "../pipeline/channelPlaylists";
import type { Degradation, PipelineSink } from "../pipeline/PipelineRun";
import { mebibytes, sum } from "../pipeline/segmentSizing";

const ARMING = { tries: 40, intervalMs: 3000, primeAtTry: 10 };
/** The egress keeps up to `holdBackSec` behind the newest segment, so it may never reach the total. */
const CATCH_UP = { tries: 90, intervalMs: 2000, toleranceSec: 0.25, holdBackSec: 6, plateauRepeats: 3 };
const VERIFY = { tries: 20, intervalMs: 2000, toleranceSec: 0.5, reportedGapSec: 1.5 };
const REPAIR = { rounds: 2, waitMs: 4000 };
const OUTAGE = { firstDelayMs: 1000, longestDelayMs: 10_000 };
const COMPLETION_RETRY_DELAYS_MS = [1000, 2000];
const ACTIVITY_MS = 10_000;
/** The packager needs this long to take the last segment in. */
const SETTLE_MS = 5000;

const NEVER_SERVED_TEXT = "The protected stream never became available. Remove the file and add it again.";

export interface ChannelSinkDeps {
  channelId: string;
  signal: AbortSignal;
  updateItem(patch: Partial<MediaPackageItem>): void;
  onDegraded(degradation: Degradation): void;
  /** Resolves when the uplink is free for the next segment. */
  untilTurn?(): Promise<void>;
  /** Called during every wait: some last minutes, and the runner must not be taken for stuck. */
  onActivity(): void;
}

/**
 * Pushes into one channel. A protected endpoint that is fed or closed too early stays empty or short, so pushes
 * wait until it is armed, and the final playlist until it has caught up.
 */
export class ChannelSink implements PipelineSink {
  private readonly isDrm: boolean;
  private arming = Promise.resolve();
  private armingLifetime = new AbortController();
  private hasPushed = false;
  private lastPutAt = -Infinity;
  /** The last media segment, for a repair. */
  private tail: { filename: string; blob: Blob } | undefined;

  constructor(private readonly deps: ChannelSinkDeps) {
    this.isDrm = isDrmMediaPackageAsset(deps.channelId);
    this.armDrmEgress();
  }

  /** Ends an arming that nothing waits for any more. */
  close(): void {
    this.armingLifetime.abort();
    if (this.isDrm) this.deps.updateItem({ drmWarming: false });
  }

  async setSegmentDuration(seconds: number): Promise<number | undefined> {
    const { segmentDurationSeconds } = await mediaPackageApi.setSegmentDuration(this.deps.channelId, seconds);
    this.armDrmEgress();
    if (segmentDurationSeconds) this.deps.updateItem({ originSegmentSeconds: segmentDurationSeconds });
    return segmentDurationSeconds;
  }

  async pushMasterPlaylist(text: string): Promise<void> {
    await this.arming;
    await this.outlastOutage(() => mediaPackageApi.ingestMaster(this.deps.channelId, text));
    this.deps.updateItem({ masterPushed: true });
  }

  async pushSegment(filename: string, blob: Blob): Promise<{ ok: boolean }> {
    const { channelId, signal, updateItem, untilTurn } = this.deps;
    await this.arming;
    await untilTurn?.();
    if (!this.hasPushed) updateItem({ ingestStart: Date.now() });
    this.hasPushed = true;
    try {
      await this.outlastOutage(() => mediaPackageApi.ingestSegmentDirect(channelId, filename, blob, signal));
    } catch (error) {
      if (signal.aborted) return { ok: false };
      const message = pushFailureText(filename, error);
      console.error(`[MediaPackage] ${message}`);
      throw new Error(message, { cause: error });
    }
    this.lastPutAt = performance.now();
    if (filename.endsWith(".ts")) this.tail = { filename, blob };
    return { ok: true };
  }

  async pushPlaylist(variant: string, text: string): Promise<void> {
    if (variant === "thumbnails") return;
    if (variant !== "stream") return this.ingest(text, variant);
    await this.arming;
    if (!text.includes(ENDLIST)) return this.ingest(text);

    const durations = extinfDurations(text);
    const total = sum(durations);
    if (total > 0) this.deps.updateItem({ hlsDuration: total });
    const egress =
      this.isDrm && durations.length > 0 ? await this.waitForEgress(total, durations.length) : "whole";
    if (egress === "whole") return this.finalizeChannelPlaylist(text, total);
    console.warn(
      "[MediaPackage] egress never caught up — skipping ENDLIST so the DRM endpoints are not finalized empty",
    );
    this.deps.onDegraded({
      reason: "drm-egress-never-served",
      detail:
        "The DRM endpoints never served a manifest, so this asset will not play. ENDLIST was skipped to avoid finalizing them empty.",
    });
    // What lags behind can be watched so far. Without anything, the file must not be listed as ready.
    if (egress === "empty") throw new Error(NEVER_SERVED_TEXT);
  }

  async markReady(firstSegmentEpochMs: number, analytics: ChannelAnalytics): Promise<void> {
    const { channelId, signal } = this.deps;
    let cause: unknown;
    const isReady = await markChannelReadyWithRetry(channelId, firstSegmentEpochMs, analytics, {
      signal,
      send: (request) =>
        this.outlastOutage(request).catch((error: unknown) => {
          cause = error;
          throw error;
        }),
    });
    if (!isReady)
      throw new Error("Upload completed but couldn't be published. Try uploading again.", { cause });
  }

  private async ingest(text: string, variant = "stream"): Promise<void> {
    await this.outlastOutage(() => mediaPackageApi.ingestPlaylist(this.deps.channelId, variant, text));
  }

  /** Repeats a request while the service can't be reached: one lost push would void everything pushed so far. */
  private async outlastOutage(request: () => Promise<unknown>): Promise<void> {
    const { signal, onActivity } = this.deps;
    /** The first of the failures that pass soon or never: a new node can follow an outage, and not know the session yet. */
    let deniedAt: number | undefined;
    for (let delayMs = OUTAGE.firstDelayMs; ; delayMs = Math.min(2 * delayMs, OUTAGE.longestDelayMs)) {
      signal.throwIfAborted();
      let leftMs: number;
      // A slow connection can take minutes for one segment.
      const activity = setInterval(onActivity, ACTIVITY_MS);
      try {
        await request();
        return;
      } catch (error) {
        const limitMs = outageLimitMs(error);
        deniedAt = limitMs === Infinity ? undefined : (deniedAt ?? performance.now());
        leftMs = limitMs - (deniedAt === undefined ? 0 : performance.now() - deniedAt);
        if (leftMs <= 0) throw error;
        this.log(`trying again after: ${errorMessage(error)}`);
      } finally {
        clearInterval(activity);
      }
      onActivity();
      await delay(Math.min(delayMs, leftMs), signal);
    }
  }

  private log(line: string): void {
    console.info(`[MediaPackage] ${this.deps.channelId}: ${line}`);
  }

  /** Resolves with the first probe that `accepts`, or undefined after the last try. A failed probe is a try. */
  private async poll(
    { tries, intervalMs }: { tries: number; intervalMs: number },
    accepts: (probe: ChannelProbe | undefined, attempt: number) => boolean,
    signal = this.deps.signal,
  ): Promise<ChannelProbe | undefined> {
    for (let attempt = 0; attempt < tries; attempt++) {
      if (attempt > 0) await delay(intervalMs, signal);
      this.deps.onActivity();
      const probe = await mediaPackageApi.probePlayback(this.deps.channelId).catch(() => undefined);
      signal.throwIfAborted();
      if (accepts(probe, attempt)) return probe;
    }
    return undefined;
  }

  /** A resized endpoint is a new one, and arms again. */
  private armDrmEgress(): void {
    if (!this.isDrm) return;
    const { channelId, updateItem } = this.deps;
    this.armingLifetime.abort();
    this.armingLifetime = new AbortController();
    const signal = AbortSignal.any([this.deps.signal, this.armingLifetime.signal]);
    const isArmed = (probe: ChannelProbe | undefined, attempt: number) => {
      if (attempt === ARMING.primeAtTry) mediaPackageApi.primeChannel(channelId).catch(() => {});
      return Boolean(probe?.ready && probe.segmentCount);
    };
    updateItem({ drmWarming: true });
    this.arming = this.poll(ARMING, isArmed, signal).then(
      (armed) => {
        if (!armed) {
          console.warn(
            "[MediaPackage] DRM egress never armed before push window — proceeding (finalize gate remains)",
          );
        }
        updateItem({ drmWarming: false });
      },
      // Aborted, or superseded by a newer arming.
      () => {},
    );
  }

  private async waitForEgress(total: number, count: number): Promise<"whole" | "behind" | "empty"> {
    this.log(
      `all ${count} segments ingested (${total.toFixed(1)}s) — holding ENDLIST until DRM egress serves duration >= ${(total - CATCH_UP.holdBackSec).toFixed(1)}s or >= ${count} segments`,
    );
    const startedAt = performance.now();
    let previous: number | undefined;
    let repeats = 0;
    let hasServed = false;
    let isEmpty = false;
    let servedSec = 0;
    const caughtUp = await this.poll(CATCH_UP, (probe, attempt) => {
      const { duration = 0, segmentCount = 0 } = probe ?? {};
      // A service that can't be asked says nothing about the endpoint.
      hasServed ||= duration > 0 || segmentCount > 0;
      isEmpty = probe !== undefined && !hasServed;
      servedSec = Math.max(servedSec, duration);
      const elapsed = `${((performance.now() - startedAt) / 1000).toFixed(0)}s`;
      this.log(
        `egress wait ${attempt + 1}/${CATCH_UP.tries} (${elapsed}): ready=${probe?.ready} status=${probe?.status} duration=${duration}/${total.toFixed(1)} segs=${segmentCount}/${count}`,
      );
      if (duration >= total - CATCH_UP.toleranceSec || segmentCount >= count) {
        this.log(`egress caught up after ${elapsed} — pushing ENDLIST`);
        return true;
      }
      // For a short file, serving nothing is within the hold-back too.
      if (duration === 0 || duration < total - CATCH_UP.holdBackSec) return false;
      repeats = duration === previous ? repeats + 1 : 0;
      previous = duration;
      if (repeats < CATCH_UP.plateauRepeats) return false;
      this.log(
        `egress plateaued at ${duration}s across ${repeats + 1} polls (${elapsed}) — pushing ENDLIST with live-edge hold-back`,
      );
      return true;
    });
    if (caughtUp) return "whole";
    if (servedSec > 0) this.deps.updateItem({ missingEndSec: total - servedSec });
    return isEmpty ? "empty" : "behind";
  }

  private async finalizeChannelPlaylist(text: string, total: number): Promise<void> {
    const { signal } = this.deps;
    await delay(Math.max(0, this.lastPutAt + SETTLE_MS - performance.now()), signal);
    await this.ingest(text);
    if (total <= 0) return;

    const measure = async () => (await this.poll(VERIFY, (probe) => Boolean(probe?.hasEndList)))?.duration;
    const isShort = (served?: number) => served !== undefined && served < total - VERIFY.toleranceSec;
    let served = await measure();
    for (let round = 1; round <= REPAIR.rounds && isShort(served); round++) {
      this.log(
        `finalized egress serves ${served}s of the ${total}s pushed — re-opening playlist to recover the tail (repair ${round}/${REPAIR.rounds})`,
      );
      try {
        await this.ingest(text.replace(`${ENDLIST}\n`, ""));
        if (this.tail) {
          const { filename, blob } = this.tail;
          this.log(`repair: re-pushing tail segment ${filename} (${mebibytes(blob.size)}MB)`);
          await this.pushSegment(filename, blob);
        }
        await delay(REPAIR.waitMs * round, signal);
        await this.ingest(text);
        served = await measure();
      } catch (error) {
        signal.throwIfAborted();
        this.log(`repair round ${round} failed — leaving the asset as served (${errorMessage(error)})`);
        await this.ingest(text).catch(() => {});
        break;
      }
    }

    if (served === undefined) {
      return this.log(
        `could not confirm the finalized egress duration (expected ${total}s) — playback may be short`,
      );
    }
    const gap = (total - served).toFixed(1);
    this.log(isShort(served) ? `${gap}s of tail is missing` : `finalized egress serves the full ${total}s`);
    if (total - served > VERIFY.reportedGapSec) {
      this.deps.updateItem({ missingEndSec: total - served });
      this.deps.onDegraded({
        reason: "drm-egress-tail-dropped",
        detail: `MediaPackage finalized this asset ${gap}s short of what was uploaded; the last seconds will be missing on playback.`,
      });
    }
  }
}

/**
 * Makes the channel a finished one, which is then listed. Resolves with whether the service has done so. `send` decides
 * what an outage means for one attempt.
 */
export async function markChannelReadyWithRetry(
  channelId: string,
  firstSegmentEpochMs: number,
  analytics: ChannelAnalytics,
  { signal, send }: { signal: AbortSignal; send(request: () => Promise<unknown>): Promise<void> },
): Promise<boolean> {
  let attempts = 0;
  const request = () => {
    attempts += 1;
    return send(() => mediaPackageApi.markChannelReady(channelId, firstSegmentEpochMs, analytics));
  };
  const isRefusal = (error: unknown) => outageLimitMs(error) === 0;
  try {
    await retryWithDelays(request, COMPLETION_RETRY_DELAYS_MS, signal, isRefusal);
    return true;
  } catch (error) {
    if (!signal.aborted) {
      console.warn(
        `[MediaPackage] markChannelReady failed for ${channelId} after ${attempts} attempts`,
        error,
      );
    }
    return false;
  }
}

/** For how long a failed request is worth repeating. An outage ends some time, however long it lasts. */
function outageLimitMs(error: unknown): number {
  // How `fetch` reports that there was no response, and that a request took too long.
  const isSilence = error instanceof TypeError || (error as Error | undefined)?.name === "TimeoutError";
  if (isSilence) return Infinity;
  return error instanceof RequestFailure ? error.mayPassWithinMs : 0;
}

function pushFailureText(filename: string, error: unknown): string {
  if (!(error instanceof SegmentRefusedError)) {
    return `Buffering of "${filename}" failed: ${errorMessage(error)}`;
  }
  if (error.status === 413) {
    return `Segment "${filename}" is larger than MediaPackage's 20 MB per-segment limit. Re-export the source at a lower bitrate or use a shorter clip.`;
  }
  // Without the markup that storage answers with.
  const [reason] = error.reason.split(/["\\]/, 1);
  return `MediaPackage rejected segment "${filename}": ${reason}`;
}
