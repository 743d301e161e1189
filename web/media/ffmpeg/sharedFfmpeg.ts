// The page's shared instance, and the one queue for all that use it.

import { untilAborted } from "../../../src/shared/untilAborted";
import { delay } from "../../lib/delay";
import { errorMessage } from "../../lib/errorMessage";
import { echoErrorLines, FFMPEG_CONFIG, FfmpegInstance } from "./FfmpegInstance";
import { withWorkTimeout } from "./withWorkTimeout";

const STEP_TIMEOUT_MS = 30_000;
/** An instance's heap only grows. */
const JOBS_PER_INSTANCE = 50;
/** An instance takes some 100 MB also while it rests. */
const REST_MS = 60_000;
/** Most jobs end sooner by themselves, and spare the next one a new instance. */
const ABORTED_JOB_MS = 2_000;

export class FFmpegLoadCancelledError extends Error {
  override readonly name = "FFmpegLoadCancelledError";

  constructor() {
    super("FFmpeg load cancelled by terminate");
  }
}

/** The instance could not be loaded. The file that was to be converted is not to blame. */
export class FfmpegUnavailableError extends Error {
  override readonly name = "FfmpegUnavailableError";

  constructor(cause: unknown) {
    super(errorMessage(cause), { cause });
  }
}

export interface SharedJobOptions {
  /** Gives up the job's turn, or ends the job. */
  signal?: AbortSignal;
  /** For a job that holds a whole file: its instance is not kept. */
  needsMuchMemory?: boolean;
}

interface SharedInstance {
  instance: FfmpegInstance;
  ready: Promise<FfmpegInstance>;
  jobs: number;
}

let current: SharedInstance | undefined;
let resetInFlight: Promise<void> | undefined;
/** What the running job works on. Only that job may end it. */
let lent: FfmpegInstance | undefined;
let restTimer: ReturnType<typeof setTimeout> | undefined;
/** Settles when the last job in the queue has ended. */
let queue: Promise<unknown> = Promise.resolve();

/** Loads the shared instance on first use; concurrent callers share one load. */
export function getFFmpeg(): Promise<FfmpegInstance> {
  return getShared().ready;
}

export async function preloadFFmpeg(): Promise<void> {
  try {
    await getFFmpeg();
  } catch (error) {
    if (!(error instanceof FFmpegLoadCancelledError)) throw error;
  }
}

/** Drops the shared instance. A job that runs on it is not disturbed: the instance ends after it. */
export function terminateFFmpeg(): void {
  if (current && current.instance !== lent) current.instance.terminate();
  current = undefined;
}

/** To be called after each use. */
function terminateAfterRest(): void {
  clearTimeout(restTimer);
  restTimer = setTimeout(terminateFFmpeg, REST_MS);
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
 * Runs a job on the shared instance. Jobs take turns in the order of their calls, so none can end another one's, and
 * a time limit inside a job counts only its own time. After a job that failed, the next one gets a fresh instance.
 * A job must not start another one and wait for it.
 */
export function withSharedFfmpeg<Result>(
  job: (instance: FfmpegInstance) => Promise<Result>,
  options: SharedJobOptions = {},
): Promise<Result> {
  const result = queue.then(() => runJob(job, options));
  // The queue must not keep the last result alive.
  queue = result.then(
    () => {},
    () => {},
  );
  return untilAborted(result, options.signal);
}

export const isFfmpegTimeout = (error: unknown) => errorMessage(error).includes("timeout");

/** Fails a step that takes too long and discards its instance, which is the only way to end a hung command. */
export async function withFfmpegTimeout<Result>(
  step: Promise<Result>,
  operationName: string,
  { timeoutMs = STEP_TIMEOUT_MS, instance }: { timeoutMs?: number; instance?: FfmpegInstance } = {},
): Promise<Result> {
  try {
    return await withWorkTimeout(
      step,
      timeoutMs,
      () => new Error(`ffmpeg ${operationName} timeout (${timeoutMs}ms)`),
    );
  } catch (error) {
    if (isFfmpegTimeout(error)) discardFfmpegInstance(instance, `${operationName} timed out`);
    throw error;
  }
}

/** For the job that uses the instance. Without one, the shared instance is meant. */
export function discardFfmpegInstance(instance: FfmpegInstance | undefined, reason: string): void {
  if (instance && instance !== current?.instance) {
    console.warn(`[ffmpeg] ${reason} — terminating pool instance`);
    instance.terminate();
    return;
  }
  console.warn(`[ffmpeg] ${reason} — resetting singleton`);
  current?.instance.terminate();
  resetFFmpeg().catch(() => {});
}

function getShared(): SharedInstance {
  if (!current) {
    const instance = new FfmpegInstance();
    current = { instance, ready: loadShared(instance), jobs: 0 };
  }
  return current;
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
  terminateAfterRest();
  return instance;
}

async function runJob<Result>(
  job: (instance: FfmpegInstance) => Promise<Result>,
  { signal, needsMuchMemory }: SharedJobOptions,
): Promise<Result> {
  const shared = await loadForJob(signal);
  signal?.throwIfAborted();
  const { instance } = shared;
  const end = new AbortController();
  const stuck = new Promise<never>((_, reject) => {
    const endIfStuck = () => {
      instance.terminate();
      reject(signal?.reason);
    };
    const onAbort = () => void delay(ABORTED_JOB_MS, end.signal).then(endIfStuck, () => {});
    signal?.addEventListener("abort", onAbort, { signal: end.signal });
  });
  let isReusable = false;
  lent = instance;
  try {
    const result = await Promise.race([job(instance), stuck]);
    isReusable = !needsMuchMemory && ++shared.jobs < JOBS_PER_INSTANCE;
    return result;
  } finally {
    end.abort();
    lent = undefined;
    if (!isReusable && current === shared) current = undefined;
    if (current !== shared) instance.terminate();
    terminateAfterRest();
  }
}

async function loadForJob(signal?: AbortSignal): Promise<SharedInstance> {
  for (;;) {
    signal?.throwIfAborted();
    const shared = getShared();
    try {
      await shared.ready;
      return shared;
    } catch (error) {
      if (!(error instanceof FFmpegLoadCancelledError)) throw new FfmpegUnavailableError(error);
    }
  }
}
