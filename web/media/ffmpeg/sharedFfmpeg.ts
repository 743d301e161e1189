// The page's shared instance. It has no lock: callers interleave their calls and keep their files apart by name.
import { errorMessage } from "../../lib/errorMessage";
import { withTimeout } from "../../lib/withTimeout";
import { echoErrorLines, FFMPEG_CONFIG, FfmpegInstance } from "./FfmpegInstance";

const STEP_TIMEOUT_MS = 30_000;

export class FFmpegLoadCancelledError extends Error {
  override readonly name = "FFmpegLoadCancelledError";

  constructor() {
    super("FFmpeg load cancelled by terminate");
  }
}

/** The instance could not be loaded, or was ended for another job's sake. The file of this one is not to blame. */
export class FfmpegUnavailableError extends Error {
  override readonly name = "FfmpegUnavailableError";

  constructor(cause: unknown) {
    super(errorMessage(cause), { cause });
  }
}

let current: { instance: FfmpegInstance; ready: Promise<FfmpegInstance> } | undefined;
let resetInFlight: Promise<void> | undefined;
/** How many `withSharedFfmpeg` jobs run on each instance, the current one or one that a failure retired. */
const runningJobs = new Map<FfmpegInstance, number>();

/** Loads the shared instance on first use; concurrent callers share one load. */
export function getFFmpeg(): Promise<FfmpegInstance> {
  if (!current) {
    const instance = new FfmpegInstance();
    current = { instance, ready: loadShared(instance) };
  }
  return current.ready;
}

export async function preloadFFmpeg(): Promise<void> {
  try {
    await getFFmpeg();
  } catch (error) {
    if (!(error instanceof FFmpegLoadCancelledError)) throw error;
  }
}

export function terminateFFmpeg(): void {
  current?.instance.terminate();
  current = undefined;
  for (const instance of runningJobs.keys()) instance.terminate();
}

/** Replaces the shared instance, which gives its memory back. Concurrent callers share one reset. */
export function resetFFmpeg(): Promise<void> {
  resetInFlight ??= (async () => {
    terminateFFmpeg();
    await getFFmpeg();
  })().finally(() => {
    resetInFlight = undefined;
  });
  return resetInFlight;
}

/**
 * Runs a job on the shared instance. After a failed job, later ones get a fresh instance; those that are
 * already running finish on the old one, so that one bad file does not take another file's work with it.
 */
export async function withSharedFfmpeg<Result>(
  job: (instance: FfmpegInstance) => Promise<Result>,
): Promise<Result> {
  const instance = await getFFmpeg().catch((error: unknown) => {
    throw new FfmpegUnavailableError(error);
  });
  runningJobs.set(instance, (runningJobs.get(instance) ?? 0) + 1);
  try {
    return await job(instance);
  } catch (error) {
    if (current?.instance === instance) current = undefined;
    // Ended, but not by a timeout of this job.
    if (!instance.loaded && !isFfmpegTimeout(error)) throw new FfmpegUnavailableError(error);
    throw error;
  } finally {
    const others = (runningJobs.get(instance) ?? 1) - 1;
    if (others > 0) runningJobs.set(instance, others);
    else runningJobs.delete(instance);
    if (others === 0 && current?.instance !== instance) instance.terminate();
  }
}

export const isFfmpegTimeout = (error: unknown) => errorMessage(error).includes("timeout");

/** Fails a step that takes too long and discards its instance, which is the only way to end a hung command. */
export async function withFfmpegTimeout<Result>(
  step: Promise<Result>,
  operationName: string,
  { timeoutMs = STEP_TIMEOUT_MS, instance }: { timeoutMs?: number; instance?: FfmpegInstance } = {},
): Promise<Result> {
  try {
    return await withTimeout(
      step,
      timeoutMs,
      () => new Error(`ffmpeg ${operationName} timeout (${timeoutMs}ms)`),
    );
  } catch (error) {
    if (isFfmpegTimeout(error)) discardFfmpegInstance(instance, `${operationName} timed out`);
    throw error;
  }
}

/** Without an instance, the shared one is meant. */
export function discardFfmpegInstance(instance: FfmpegInstance | undefined, reason: string): void {
  if (instance && instance !== current?.instance) {
    console.warn(`[ffmpeg] ${reason} — terminating pool instance`);
    instance.terminate();
    return;
  }
  console.warn(`[ffmpeg] ${reason} — resetting singleton`);
  resetFFmpeg().catch(() => {});
}

async function loadShared(instance: FfmpegInstance): Promise<FfmpegInstance> {
  echoErrorLines(instance, "[FFmpeg]");
  try {
    await instance.load(FFMPEG_CONFIG);
  } catch (error) {
    if (current?.instance === instance) {
      console.error("[FFmpeg] Failed to load:", error);
      current = undefined;
      throw error;
    }
  }
  if (current?.instance !== instance) throw new FFmpegLoadCancelledError();
  return instance;
}
