// Stands in for "@ffmpeg/ffmpeg" in unit tests (see vitest.config.ts). It runs the very core that the page runs,
// but on the test's own thread, so a command blocks until it ends.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { compileFunction } from "node:vm";

type Listener = (event: unknown) => void;

interface Core {
  FS: {
    writeFile(name: string, bytes: Uint8Array): void;
    readFile(name: string): Uint8Array;
    unlink(name: string): void;
    mkdir(name: string): void;
  };
  ret: number;
  exec(...args: string[]): void;
  reset(): void;
  setLogger(listener: Listener): void;
  setProgress(listener: Listener): void;
}

/** Set a field to make every instance misbehave, as a worker can; tests must unset it again. */
export const ffmpegFaults: { load?: () => Promise<unknown>; exec?: () => Promise<number> } = {};

/** The instances that stand for a running worker. */
export const liveInstances = new Set<FFmpeg>();

let compiled: Promise<WebAssembly.Module> | undefined;

async function createCore(): Promise<Core> {
  const { resolve } = createRequire(import.meta.url);
  compiled ??= WebAssembly.compile(readFileSync(resolve("@ffmpeg/core/wasm")));
  const module = await compiled;
  // The core believes that it runs in a worker.
  const script = `${readFileSync(resolve("@ffmpeg/core"), "utf8")}; return createFFmpegCore;`;
  const create = compileFunction(script, ["self"])({ location: { href: "" } });
  const loader = new URL("../../web/public/ffmpeg/loadCore.js", import.meta.url);
  const { patchCore } = await import(loader.href);
  const core = await create({
    instantiateWasm: (imports: WebAssembly.Imports, done: (instance: WebAssembly.Instance) => void) =>
      WebAssembly.instantiate(module, imports).then(done),
  });
  return patchCore(core);
}

export class FFmpeg {
  loaded = false;
  private core: Core | undefined;
  private readonly listeners = { log: new Set<Listener>(), progress: new Set<Listener>() };
  private readonly pending = new Set<(error: Error) => void>();
  private mounted: string[] = [];

  load() {
    liveInstances.add(this);
    return this.send(async () => {
      await ffmpegFaults.load?.();
      const core = await createCore();
      core.setLogger((event) => this.emit("log", event));
      core.setProgress((event) => this.emit("progress", event));
      this.core = core;
      this.loaded = liveInstances.has(this);
    });
  }

  exec(args: string[]) {
    return this.withCore((core) => {
      if (ffmpegFaults.exec) return ffmpegFaults.exec();
      core.exec(...args);
      const exitCode = core.ret;
      core.reset();
      return exitCode;
    });
  }

  writeFile(name: string, bytes: Uint8Array<ArrayBuffer>) {
    const moved = structuredClone(bytes, { transfer: [bytes.buffer] });
    return this.withCore(({ FS }) => FS.writeFile(name, moved));
  }

  readFile = (name: string) => this.withCore(({ FS }) => FS.readFile(name));
  deleteFile = (name: string) => this.withCore(({ FS }) => FS.unlink(name));
  createDir = (name: string) => this.withCore(({ FS }) => FS.mkdir(name));

  /** Node cannot read a `File` synchronously, so the files are copied. */
  async mount(_type: string, { files }: { files: File[] }, folder: string) {
    this.mounted = files.map(({ name }) => `${folder}/${name}`);
    for (const file of files)
      await this.writeFile(`${folder}/${file.name}`, new Uint8Array(await file.arrayBuffer()));
  }

  unmount = () => Promise.all(this.mounted.splice(0).map(this.deleteFile));
  on = (event: "log" | "progress", listener: Listener) => this.listeners[event].add(listener);
  off = (event: "log" | "progress", listener: Listener) => this.listeners[event].delete(listener);

  terminate() {
    liveInstances.delete(this);
    this.loaded = false;
    this.core = undefined;
    for (const reject of this.pending) reject(new Error("called FFmpeg.terminate()"));
  }

  private emit(name: "log" | "progress", event: unknown) {
    for (const listener of this.listeners[name]) listener(event);
  }

  private withCore<Result>(call: (core: Core) => Result | Promise<Result>): Promise<Result> {
    const { core } = this;
    if (!core || !this.loaded) return Promise.reject(new Error("ffmpeg is not loaded"));
    return this.send(async () => call(core));
  }

  /** Like the worker, reports failures as plain strings. */
  private send<Result>(call: () => Promise<Result>): Promise<Result> {
    return new Promise((resolve, reject) => {
      this.pending.add(reject);
      void call()
        .then(resolve, (error) => reject(String(error)))
        .finally(() => this.pending.delete(reject));
    });
  }
}
