import { randomUUID } from "node:crypto";
import { createWriteStream, mkdirSync, rmSync } from "node:fs";
import { rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { DamBrowseItem, PreparedDamFile, PreparedFilesMode } from "../../../web/api/damApi";
import type { DamPrepareRequest } from "../../../web/realtime/events/files";
import { CLOUD_PROVIDERS } from "../../../web/stores/cloudProviders";
import { PlaybackMode, PrepareStatus } from "../../../web/stores/vocabulary";
import { Refusal } from "../core/refusal";
import { drmConfigOf } from "../drm/contentKeys";
import { type CustomerBucket, isFileOf, type Workplace } from "../media/localFiles";
import type { Service } from "../service";
import { planConversion } from "./convertFilm";
import { convertToChannel } from "./convertToChannel";
import { convertToStorage } from "./convertToStorage";
import type { Provider } from "./providers";
import type { ProviderTrees } from "./providerTrees";

/** Its MP4 files are handed out as they are, as the real service does with films that every browser plays. */
const DIRECT_PROVIDER: Provider = "box";
const COPY_LIFE_MS = 30 * 24 * 60 * 60 * 1000;

/** A copy of a provider's file that viewers can play, or that is on its way. */
interface Preparation extends Workplace {
  ownerId: string;
  provider: Provider;
  assetId: string;
  name: string;
  createdAt: string;
  mode: PreparedFilesMode;
  useDrm: boolean;
  bucket?: CustomerBucket;
  /** In mode "mediapackage". */
  channelId?: string;
  playbackMode?: PlaybackMode;
  thumbnailUrl?: string;
  duration?: number;
  fileSize?: number;
  isPlayable: boolean;
  isComplete: boolean;
  startedAt: number;
}

export interface PreparationFault {
  /** Why the next preparation fails. */
  error?: string;
  /** Preparations take as long as their film. */
  isSlow?: boolean;
}

interface PreparationDeps extends Pick<Service, "tables" | "uploads" | "channels" | "channel"> {
  /** For downloads. */
  folder: string;
  trees: ProviderTrees;
  /** Where the service itself fetches a file for its owner. */
  downloadUrlOf(ownerId: string, provider: Provider, fileId: string): string;
}

interface Job {
  controller: AbortController;
  settled: Promise<void>;
}

/** Turns files of cloud storage into what viewers play: segments in storage, or a MediaPackage channel. */
export function openPreparations(deps: PreparationDeps) {
  const { tables, folder, trees, uploads, channels, channel, downloadUrlOf } = deps;
  const table = tables.table<Preparation>("prepared-files");
  const jobs = new Map<string, Job>();
  const faults = new Map<string, PreparationFault>();
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });

  const keyOf = ({ ownerId, assetId, mode }: Pick<Preparation, "ownerId" | "assetId" | "mode">) =>
    `${ownerId} ${assetId} ${mode}`;
  const update = (entry: Preparation, patch: Partial<Preparation>) => {
    const key = keyOf(entry);
    const changed = { ...(table.get(key) ?? entry), ...patch };
    table.set(key, changed);
    return changed;
  };
  const channelOf = ({ ownerId, channelId = "" }: Preparation) => channels.owned(ownerId, channelId);
  const factsOf = ({ assetId, provider, duration, channelId, useDrm }: Preparation) => ({
    assetId,
    damType: provider,
    duration,
    drmProtected: useDrm,
    ...(channelId && { mediaPackageChannelId: channelId }),
  });

  /** Its owner can also remove a copy as a channel. */
  const exists = ({ channelId, ownerId, assetId }: Preparation) =>
    channelId ? channels.find(channelId) !== undefined : uploads.has({ ownerId, assetId });

  // ---- one preparation

  async function download(url: string, target: string, signal: AbortSignal): Promise<void> {
    // A redirect could lead anywhere.
    const response = await fetch(url, { signal, redirect: "error" });
    if (!response.ok || !response.body) throw new Error(`The download failed with ${response.status}.`);
    await pipeline(Readable.fromWeb(response.body as never), createWriteStream(target), { signal });
  }

  async function prepare(entry: Preparation, url: string, signal: AbortSignal): Promise<void> {
    const source = join(folder, randomUUID());
    const { error, isSlow } = faults.get(entry.ownerId) ?? {};
    try {
      await download(url, source, signal).catch(() => {
        const name = CLOUD_PROVIDERS[entry.provider].label;
        throw new Refusal(502, "download_failed", `${name} didn't deliver the file.`);
      });
      if (error) {
        faults.set(entry.ownerId, { isSlow });
        throw new Refusal(500, "preparation_failed", error);
      }
      const plan = await planConversion(source).catch(() => {
        throw new Refusal(422, "unreadable_file", "The file is damaged, or holds no video.");
      });
      const known = update(entry, { duration: plan.duration, fileSize: (await stat(source)).size });
      const { ownerId, channelId, assetId, name: fileName, fileSize = 0 } = known;
      const isDirect = entry.provider === DIRECT_PROVIDER && /\.mp4$/i.test(fileName) && plan.isCommon;
      if (isDirect && !channelId && !entry.useDrm) {
        update(known, { playbackMode: PlaybackMode.DIRECT, isPlayable: true, isComplete: true });
        return await uploads.storeWhole({ ownerId, assetId }, source, {
          duration: plan.duration,
          fileName,
          fileSize,
        });
      }
      const conversion = {
        source,
        plan,
        signal,
        isSlow,
        onFrame: (frame: number) => reportProgress(known, frame / plan.frameCount),
        onPlayable() {
          update(known, { isPlayable: true });
          if (channelId) channel.sendTo(ownerId, "dam-playback-ready", factsOf(known));
        },
        onWhole: () => void update(known, { isPlayable: true, isComplete: true }),
      };
      if (!channelId) return await convertToStorage(uploads, known, conversion);
      await convertToChannel(channels, { ownerId, channelId }, conversion);
      channel.sendTo(ownerId, "mp-channels-changed", {});
      announceComplete(known);
    } finally {
      await rm(source, { force: true });
    }
  }

  function reportProgress({ ownerId, assetId, provider: damType }: Preparation, share: number): void {
    const percentage = Math.min(99, Math.floor(100 * share));
    channel.sendTo(ownerId, "dam-transcode-progress", { assetId, damType, percentage, phase: "transcode" });
  }

  function announceComplete(entry: Preparation): void {
    const isCustomerBucket = !entry.channelId && entry.bucket !== undefined;
    channel.sendTo(entry.ownerId, "dam-prepare-complete", {
      ...factsOf(entry),
      mode: entry.playbackMode ?? PlaybackMode.REMUX,
      isCustomerBucket,
    });
  }

  // ---- all of them

  async function discard(entry: Preparation): Promise<void> {
    const { ownerId, assetId, channelId } = entry;
    table.delete(keyOf(entry));
    if (!exists(entry)) return;
    if (channelId) await channels.release(channelOf(entry));
    else await uploads.discard({ ownerId, assetId });
  }

  function announceRemoval({ ownerId, assetId, provider }: Preparation): void {
    channel.sendTo(ownerId, "dam-file-removed", { assetId, damType: provider });
  }

  function run(entry: Preparation, url: string): void {
    const key = keyOf(entry);
    const controller = new AbortController();
    const work = async () => {
      try {
        await prepare(entry, url, controller.signal);
      } catch (error) {
        if (controller.signal.aborted) return;
        const { ownerId, assetId, provider } = entry;
        const reason = error instanceof Refusal ? error.message : "The file can't be converted.";
        console.warn(`${entry.name} was not prepared: ${(error as Error).message}`);
        // First, so that the page can say why before it hears that nothing is left.
        channel.sendTo(ownerId, "dam-prepare-error", { assetId, damType: provider, error: reason });
        await discard(entry);
        announceRemoval(entry);
      }
    };
    const settled = work().finally(() => jobs.delete(key));
    jobs.set(key, { controller, settled });
  }

  /** No process and no file is left of it. */
  async function remove(entry: Preparation): Promise<void> {
    const job = jobs.get(keyOf(entry));
    job?.controller.abort();
    await job?.settled;
    if (table.get(keyOf(entry))) await discard(entry);
  }

  /** Takes the place that the copy will fill. */
  function reserve(entry: Preparation): Preparation {
    const { ownerId, assetId, provider, name, useDrm, thumbnailUrl, bucket, organizationId } = entry;
    if (entry.mode === "s3") {
      uploads.begin({ ownerId, assetId }, { bucket, damType: provider, organizationId });
      return entry;
    }
    const claim = { fileName: name, isDrmEnabled: useDrm, segmentSeconds: 2, source: "cloud" };
    const { channelId } = channels.claim(ownerId, {
      ...claim,
      organizationId,
      thumbnailUrl: useDrm ? undefined : thumbnailUrl,
    });
    return { ...entry, channelId };
  }

  const entriesOf = (ownerId: string, provider: Provider) =>
    table
      .values()
      .filter((entry) => entry.ownerId === ownerId && entry.provider === provider && exists(entry));

  return {
    faults,

    async start(ownerId: string, provider: Provider, request: DamPrepareRequest, bucket?: CustomerBucket) {
      const { assetId, originalUrl, useDrm, useMediaPackage, organizationId = null } = request;
      const mode = useMediaPackage ? "mediapackage" : "s3";
      const former = table.get(keyOf({ ownerId, assetId, mode }));
      try {
        const { name, createdAt } = trees.file(provider, assetId);
        const expected = new URL(downloadUrlOf(ownerId, provider, assetId));
        const given = new URL(originalUrl);
        if (given.origin !== expected.origin || given.pathname !== expected.pathname) {
          throw new Refusal(400, "foreign_url", `${CLOUD_PROVIDERS[provider].label} doesn't serve this URL.`);
        }
        const isSame =
          former?.useDrm === useDrm && former.createdAt === createdAt && isFileOf(former, organizationId);
        if (former && isSame && exists(former)) {
          // While it still runs, whoever asked again hears of it as well.
          return former.isComplete ? announceComplete(former) : undefined;
        }
        if (former) await remove(former);
        const entry = reserve({
          ownerId,
          provider,
          assetId,
          name,
          createdAt,
          mode,
          useDrm,
          organizationId,
          bucket,
          thumbnailUrl: request.thumbnailUrl ?? undefined,
          isPlayable: false,
          isComplete: false,
          startedAt: Date.now(),
        });
        table.set(keyOf(entry), entry);
        run(entry, given.href);
      } catch (error) {
        const reason = error instanceof Refusal ? error.message : "The file can't be prepared.";
        channel.sendTo(ownerId, "dam-prepare-error", { assetId, damType: provider, error: reason });
      }
    },

    /** Cancels what still runs or, with a mode, removes that copy. */
    async drop(
      ownerId: string,
      provider: Provider,
      assetId: string,
      mode?: PreparedFilesMode,
    ): Promise<void> {
      const entries = entriesOf(ownerId, provider).filter((entry) => entry.assetId === assetId);
      const chosen = entries.filter((entry) => (mode ? entry.mode === mode : jobs.has(keyOf(entry))));
      await Promise.all(chosen.map(remove));
      for (const entry of chosen) announceRemoval(entry);
    },

    /** `organizationId` is null for the personal workspace. */
    list(
      ownerId: string,
      organizationId: string | null,
      provider: Provider,
      mode: PreparedFilesMode,
    ): PreparedDamFile[] {
      const playable = entriesOf(ownerId, provider).filter(
        (entry) => entry.mode === mode && entry.isPlayable && isFileOf(entry, organizationId),
      );
      return playable.map((entry) => {
        const { assetId, name, thumbnailUrl, duration, fileSize, createdAt, channelId, useDrm } = entry;
        return {
          assetId,
          name,
          damType: provider,
          thumbnailUrl,
          duration,
          fileSize,
          createdAt,
          expiresAt: entry.startedAt + COPY_LIFE_MS,
          playbackMode: entry.playbackMode ?? PlaybackMode.REMUX,
          drmProtected: useDrm,
          ...(channelId
            ? { mediaPackageChannelId: channelId, ...(useDrm && { drmConfig: drmConfigOf(false) }) }
            : { isCustomerBucket: entry.bucket !== undefined }),
        };
      });
    },

    /** The ids of the files that anybody has a copy of. */
    filesOf: (provider: Provider): Set<string> =>
      new Set(table.values().flatMap((entry) => (entry.provider === provider ? [entry.assetId] : []))),

    /** The provider's file behind a channel. */
    sourceOfChannel(channelId: string): { provider: Provider; assetId: string } | undefined {
      return table.values().find((entry) => entry.channelId === channelId);
    },

    /** What a listing says about a file beside its name. */
    describe(
      ownerId: string,
      organizationId: string | null,
      provider: Provider,
      fileId: string,
    ): Partial<DamBrowseItem> {
      const entries = entriesOf(ownerId, provider).filter(
        (entry) => entry.assetId === fileId && isFileOf(entry, organizationId),
      );
      const playable = entries.find((entry) => entry.isPlayable);
      if (!playable) return { status: entries[0] ? PrepareStatus.PREPARING : PrepareStatus.NOT_PREPARED };
      const { duration, startedAt } = playable;
      return { status: PrepareStatus.PREPARED, duration, expiresAt: startedAt + COPY_LIFE_MS };
    },

    /**
     * Removes what has expired or was interrupted by the end of the last service. Returns the function that
     * begins the interrupted ones anew, which is possible once this service listens.
     */
    async recover(): Promise<() => void> {
      const interrupted: Preparation[] = [];
      for (const entry of table.values()) {
        const isExpired = entry.startedAt + COPY_LIFE_MS < Date.now();
        if (entry.isComplete && !isExpired) continue;
        const isWanted = !isExpired && exists(entry);
        await discard(entry);
        if (!isWanted) continue;
        const again = reserve({ ...entry, isPlayable: false, startedAt: Date.now() });
        table.set(keyOf(again), again);
        interrupted.push(again);
      }
      return () => {
        for (const entry of interrupted) {
          run(entry, downloadUrlOf(entry.ownerId, entry.provider, entry.assetId));
        }
      };
    },

    /** Ends every process. What was interrupted goes on with the next service. */
    async stop(): Promise<void> {
      for (const { controller } of jobs.values()) controller.abort();
      await Promise.all([...jobs.values()].map((job) => job.settled));
    },
  };
}

export type Preparations = ReturnType<typeof openPreparations>;
