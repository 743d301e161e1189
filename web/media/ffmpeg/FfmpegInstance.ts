import { type FFFSType, FFmpeg } from "@ffmpeg/ffmpeg";
import { untilAborted } from "../../../src/shared/untilAborted";
import type { Bytes } from "../container/sourceFile";
import { forgetCoreFile, loadCoreFile } from "./coreFile";
import { withWorkTimeout } from "./withWorkTimeout";

/** A worker that is blocked or missing never reports an error, so its start needs a limit. */
const LOAD_TIMEOUT_MS = 60_000;

export interface FfmpegConfig {
  ffmpegCoreURL?: string;
  ffmpegCoreModuleURL?: string;
  ffmpegWorkerURL?: string;
  ffmpegClassWorkerURL?: string;
}

/** The loader lies in `web/public`; the build copies the rest from the installed packages (`vite.config.ts`). */
export const FFMPEG_CONFIG = {
  ffmpegCoreURL: "/ffmpeg/loadCore.js",
  ffmpegCoreModuleURL: "/ffmpeg/ffmpeg-core.wasm",
  ffmpegClassWorkerURL: "/ffmpeg/worker.js",
} as const satisfies FfmpegConfig;

/** Always names the core: without a location the library would run code from a public CDN. */
export function coreLoadOptions(config: FfmpegConfig) {
  return {
    coreURL: config.ffmpegCoreURL ?? FFMPEG_CONFIG.ffmpegCoreURL,
    wasmURL: config.ffmpegCoreModuleURL ?? FFMPEG_CONFIG.ffmpegCoreModuleURL,
    workerURL: config.ffmpegWorkerURL,
    classWorkerURL: config.ffmpegClassWorkerURL,
  };
}

/**
 * One FFmpeg worker with its own in-memory file system. It handles calls in order, one at a time.
 * Don't reuse an instance after a failed command: FFmpeg's globals and heap may be in any state.
 */
export class FfmpegInstance {
  private readonly runtime = new FFmpeg();
  private readonly end = new AbortController();

  get loaded(): boolean {
    return this.runtime.loaded;
  }

  /** A failed load leaves no worker behind. */
  async load(config: FfmpegConfig): Promise<void> {
    const options = coreLoadOptions(config);
    try {
      const wasmURL = await untilAborted(loadCoreFile(options.wasmURL), this.end.signal);
      await withWorkTimeout(
        asErrors(this.runtime.load({ ...options, wasmURL })),
        LOAD_TIMEOUT_MS,
        () => new Error(`FFmpeg load timed out after ${LOAD_TIMEOUT_MS}ms`),
      );
    } catch (error) {
      if (!this.end.signal.aborted) forgetCoreFile(options.wasmURL);
      this.terminate();
      throw error;
    }
  }

  /** Resolves with the exit code. */
  exec(args: readonly string[]): Promise<number> {
    // FFmpeg's global options outlive their command, and "-copyts" would move the times of all later ones.
    return asErrors(this.runtime.exec(["-nocopyts", ...args]));
  }

  /** With `transfer` the bytes are not copied, and their whole buffer is unusable afterwards. */
  async writeFile(name: string, bytes: Uint8Array, { transfer = false } = {}): Promise<void> {
    await asErrors(this.runtime.writeFile(name, transfer ? bytes : new Uint8Array(bytes)));
  }

  readFile(name: string): Promise<Bytes> {
    return asErrors(this.runtime.readFile(name)) as Promise<Bytes>;
  }

  /** Never rejects: a file may not have been written, or the instance may be gone. */
  async deleteFiles(...names: string[]): Promise<void> {
    await Promise.allSettled(names.map((name) => this.runtime.deleteFile(name)));
  }

  /** Lets commands read `file` under `folder` without copying it into memory. Resolves with the unmount function. */
  async mount(folder: string, file: File): Promise<() => Promise<unknown>> {
    // The folder is still there from an earlier mount.
    await this.runtime.createDir(folder).catch(() => {});
    await asErrors(this.runtime.mount("WORKERFS" as FFFSType, { files: [file] }, folder));
    return () => this.runtime.unmount(folder).catch(() => {});
  }

  onLog(listener: (line: string) => void): void {
    this.runtime.on("log", ({ message }) => listener(message));
  }

  /** Reports the running command's progress from 0 to 1. Returns the unsubscribe function. */
  onProgress(listener: (fraction: number) => void): () => void {
    const report = ({ progress }: { progress: number }) => listener(Math.min(1, Math.max(0, progress || 0)));
    this.runtime.on("progress", report);
    return () => this.runtime.off("progress", report);
  }

  /** Stops the worker at once; pending calls reject. */
  terminate(): void {
    this.end.abort(new Error("FFmpeg was terminated"));
    this.runtime.terminate();
  }
}

export function echoErrorLines(instance: FfmpegInstance, tag: string): void {
  instance.onLog((line) => {
    if (/[Ee]rror|failed/.test(line)) console.error(tag, line);
  });
}

/** A file name that no other user of the same instance has. */
export const uniqueStem = (tag: string) => `${tag}_${Date.now()}_${Math.random().toString(36).slice(2, 7)}`;

/** Failures inside the worker arrive as plain strings. */
function asErrors<Result>(call: Promise<Result>): Promise<Result> {
  return call.catch((failure: unknown) => {
    throw failure instanceof Error ? failure : new Error(String(failure));
  });
}
