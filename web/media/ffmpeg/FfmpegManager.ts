import type { AudioMix } from "../container/sampleTable";
import { type ByteSource, type Bytes, readRange } from "../container/sourceFile";
import { coreLoadOptions, type FfmpegConfig, FfmpegInstance } from "./FfmpegInstance";
import {
  aacEncodeArgs,
  aacOrCopyArgs,
  annexBArgs,
  argv,
  bitstreamFilterArgs,
  fillAudioArgs,
  fragmentedRemuxArgs,
  silentInputArgs,
  tailPadFilterArgs,
  transcodeAudioArgs,
  VIDEO_ENCODE_ARGS,
  videoFilterArgs,
} from "./ffmpegArgs";

/** The whole-file operations read the source under this name. `transmuxToHls` writes it and leaves it there. */
export const WHOLE_FILE_INPUT = "input";
const MEDIA_PLAYLIST = "stream.m3u8";
const MASTER_PLAYLIST = "master.m3u8";

export interface HlsOutput {
  masterPlaylistText: string;
  mediaPlaylistText: string;
  /** `tags` holds the segment's EXTINF line and the tag lines right after it. */
  segmentEntries: { tags: string[]; filename: string }[];
  /** Every other line of the media playlist, without EXT-X-ENDLIST. */
  headerLines: string[];
  segmentBlobs: Blob[];
}

export interface EncodeOptions {
  /** Go before the input. */
  decodeArgs?: readonly string[];
  fpsArgs?: readonly string[];
  rateArgs?: readonly string[];
  mix?: AudioMix;
  /** Must make the size even: H.264 in 4:2:0 has no other. `pictureFilter` does. */
  videoFilter?: string;
}

export interface RangeEncodeOptions extends EncodeOptions {
  hasAudio?: boolean;
  profileArgs?: readonly string[];
}

/**
 * Converts chunks and whole files to MPEG-TS on an instance of its own.
 * The operations share fixed file names: never run two of them at once on one manager.
 */
export class FfmpegManager {
  /** Every log line of the current instance. */
  logs: string[] = [];
  instance = this.createInstance();

  /** Resolves with the milliseconds the load took. */
  async load(config: FfmpegConfig): Promise<number> {
    console.info("[FfmpegManager] Loading with config:", coreLoadOptions(config));
    const startedAt = performance.now();
    try {
      await this.instance.load(config);
    } catch (error) {
      console.error("[FfmpegManager] Load failed:", error);
      throw error;
    }
    const elapsedMs = Math.round(performance.now() - startedAt);
    console.info("[FfmpegManager] Loaded in", elapsedMs, "ms");
    return elapsedMs;
  }

  terminate(): void {
    this.instance.terminate();
  }

  /** Replaces the instance, which gives its memory back. Subscriptions to the old one end with it. */
  async recycle(config: FfmpegConfig): Promise<void> {
    this.terminate();
    this.logs = [];
    this.instance = this.createInstance();
    await this.load(config);
  }

  async remuxToTs(
    mov: Uint8Array,
    copyAudio: boolean,
    bitstreamFilters?: readonly string[],
    mix?: AudioMix,
  ): Promise<Bytes> {
    const exitCode = await this.execOn({ "input.mov": mov }, [
      ...argv("-i input.mov -c:v copy"),
      ...bitstreamFilterArgs(bitstreamFilters),
      ...aacOrCopyArgs(copyAudio, mix),
      ...argv("-f mpegts output.ts"),
    ]);
    if (exitCode !== 0) throw new Error(`ffmpeg remux failed (exit code ${exitCode})`);
    return this.takeOutput("output.ts", "ffmpeg remux produced empty output");
  }

  async remuxVideoAndAacToTs(
    mov: Uint8Array,
    adts: Uint8Array,
    bitstreamFilters?: readonly string[],
  ): Promise<Bytes> {
    const exitCode = await this.execOn({ "vin.mov": mov, "ain.aac": adts }, [
      ...argv("-i vin.mov -i ain.aac -map 0:v:0 -map 1:a:0 -c:v copy"),
      ...bitstreamFilterArgs(bitstreamFilters),
      ...argv("-c:a copy -f mpegts vaout.ts"),
    ]);
    if (exitCode !== 0) throw new Error(`ffmpeg video+aac remux failed (exit ${exitCode})`);
    return this.takeOutput("vaout.ts", "ffmpeg video+aac remux produced empty output");
  }

  async transcodeToTs(mov: Uint8Array, options: EncodeOptions & { copyAudio?: boolean }): Promise<Bytes> {
    const { decodeArgs = [], copyAudio = false } = options;
    const encodeArgs = segmentEncodeArgs(options, copyAudio);
    const args = [...decodeArgs, "-i", "input.mov", ...encodeArgs, "output.ts"];
    const exitCode = await this.execOn({ "input.mov": mov }, args);
    if (exitCode !== 0) throw new Error(`ffmpeg transcode failed (exit code ${exitCode})`);
    return this.takeOutput(
      "output.ts",
      "ffmpeg produced empty output — the codec is likely unsupported by this FFmpeg build",
    );
  }

  /** Encodes a whole file's audio, reading the file in place. */
  async encodeFileAudioToAacAdts(
    file: File,
    onProgress?: (fraction: number) => void,
    { padAudioToSec = 0, mix }: { padAudioToSec?: number; mix?: AudioMix } = {},
  ): Promise<Bytes> {
    const unmount = await this.instance.mount("/mnt", file);
    const unsubscribe = onProgress && this.instance.onProgress(onProgress);
    try {
      const args = [
        "-i",
        `/mnt/${file.name}`,
        "-vn",
        ...fillAudioArgs(padAudioToSec, mix),
        ...aacEncodeArgs(mix),
        ...argv("-f adts aout.aac"),
      ];
      const exitCode = await this.instance.exec(args);
      if (exitCode !== 0) throw new Error(`ffmpeg audio pre-encode (workerfs) failed (exit ${exitCode})`);
      return await this.takeOutput("aout.aac", "ffmpeg audio pre-encode (workerfs) produced empty output");
    } finally {
      unsubscribe?.();
      await unmount();
    }
  }

  /** Holds the whole file in memory, without a limit on size or time. */
  async remuxFragmentedMp4(file: ByteSource): Promise<Bytes> {
    await this.writeWhole("fragin", file);
    await this.run("fmp4-remux", fragmentedRemuxArgs("fragin", "fragout.mp4"));
    await this.instance.deleteFiles("fragin");
    return this.takeOutput("fragout.mp4", "ffmpeg fmp4-remux produced empty output");
  }

  async transmuxToHls(
    source: ByteSource | Uint8Array,
    hlsTime: number,
    options: {
      videoFourcc: string;
      copyAudio?: boolean;
      bitstreamFilters?: readonly string[];
      padAudioToSec?: number;
      mix?: AudioMix;
    },
  ): Promise<HlsOutput> {
    await this.writeWhole(WHOLE_FILE_INPUT, source);
    await this.run("transmux", [
      ...argv(`-i ${WHOLE_FILE_INPUT} -map 0:V:0 -map 0:a:0? -c:v copy`),
      ...fillAudioArgs(options.padAudioToSec, options.mix),
      ...aacOrCopyArgs(Boolean(options.copyAudio && !options.padAudioToSec), options.mix),
      ...annexBArgs(options.videoFourcc, options.bitstreamFilters),
      ...hlsOutputArgs(hlsTime, ["-hls_flags", "program_date_time"]),
    ]);
    return this.readHlsOutput();
  }

  /** Encodes `WHOLE_FILE_INPUT` from `startSec` on, which lasts `sourceSec`. A source without audio gets silence. */
  async transcodeToHls(
    hlsTime: number,
    options: EncodeOptions & {
      sourceSec: number;
      startSec?: number;
      hasAudio?: boolean;
      padSec?: number;
      padAudioToSec?: number;
    },
  ): Promise<HlsOutput> {
    if (!Number.isFinite(hlsTime) || hlsTime <= 0) {
      throw new Error(`transcodeToHls: hlsTime must be a positive finite number (got ${hlsTime})`);
    }
    const { sourceSec, startSec = 0, hasAudio = false, padSec = 0, videoFilter } = options;
    const { fpsArgs = [], rateArgs = [] } = options;
    // Inside a filter graph "-shortest" does not end the silence, and the command would run for ever.
    const silenceSec = padSec > 0 ? sourceSec : undefined;
    if (!hasAudio && silenceSec !== undefined && !(silenceSec > 0)) {
      throw new Error(`transcodeToHls: need a positive sourceSec to pad a silent file (got ${sourceSec})`);
    }
    const audioInput = hasAudio ? "0:a:0" : "1:a";
    await this.cleanHlsOutput();
    await this.run("transcode", [
      ...["-ss", `${startSec}`, "-i", WHOLE_FILE_INPUT],
      ...(hasAudio ? [] : silentInputArgs(silenceSec)),
      ...(padSec > 0
        ? tailPadFilterArgs(padSec, audioInput, options, options.padAudioToSec)
        : [
            ...argv(`-map 0:V:0 -map ${audioInput}`),
            ...videoFilterArgs(videoFilter),
            ...fillAudioArgs(options.padAudioToSec, options.mix),
          ]),
      ...VIDEO_ENCODE_ARGS,
      ...["-force_key_frames", `expr:gte(t,n_forced*${hlsTime})`],
      ...rateArgs,
      ...fpsArgs,
      ...aacEncodeArgs(options.mix),
      ...hlsOutputArgs(hlsTime),
    ]);
    return this.readHlsOutput();
  }

  /** Re-encodes the last `sourceSec` of a file and holds its final frame for `padSec`. */
  async transcodeTailToTs(
    input: string,
    { startSec, sourceSec, padSec }: { startSec: number; sourceSec: number; padSec: number },
    options: RangeEncodeOptions = {},
  ): Promise<Bytes> {
    if (!(sourceSec > 0 && padSec > 0)) {
      throw new Error(`transcodeTailToTs: need positive sourceSec/padSec (got ${sourceSec}/${padSec})`);
    }
    const seconds = Number((sourceSec + padSec).toFixed(6));
    await this.run("tail-transcode", [
      ...["-ss", `${startSec}`, "-i", input],
      ...tailPadFilterArgs(padSec, options.hasAudio ? "0:a:0" : undefined, options, seconds),
      ...rangeEncodeArgs(options, seconds),
      "tail.ts",
    ]);
    return this.takeOutput("tail.ts", "transcodeTailToTs produced empty output");
  }

  async transcodeRangeToTs(
    input: string,
    { startSec, durationSec }: { startSec: number; durationSec: number },
    options: RangeEncodeOptions = {},
  ): Promise<Bytes> {
    if (!(durationSec > 0))
      throw new Error(`transcodeRangeToTs: need a positive durationSec (got ${durationSec})`);
    await this.run("range-transcode", [
      ...["-ss", `${startSec}`, "-i", input],
      ...argv(options.hasAudio ? "-map 0:V:0 -map 0:a:0" : "-map 0:V:0"),
      ...videoFilterArgs(options.videoFilter),
      ...(options.hasAudio ? fillAudioArgs(durationSec, options.mix) : []),
      ...rangeEncodeArgs(options, durationSec),
      "range.ts",
    ]);
    return this.takeOutput("range.ts", "transcodeRangeToTs produced empty output");
  }

  /** Reads a whole file into the instance. */
  async writeWhole(name: string, source: ByteSource | Uint8Array): Promise<void> {
    if (!("size" in source)) return this.instance.writeFile(name, source);
    await this.instance.writeFile(name, await readRange(source, 0, source.size), { transfer: true });
  }

  /** Removes what the former HLS operation left. */
  async cleanHlsOutput(): Promise<void> {
    const { segmentEntries } = parseMediaPlaylist(await this.readText(MEDIA_PLAYLIST).catch(() => ""));
    const segments = segmentEntries.map(({ filename }) => filename);
    await this.instance.deleteFiles(...segments, MEDIA_PLAYLIST, MASTER_PLAYLIST);
  }

  async readHlsOutput(): Promise<HlsOutput> {
    const mediaPlaylistText = await this.readText(MEDIA_PLAYLIST);
    const masterPlaylistText = await this.readText(MASTER_PLAYLIST);
    const playlist = parseMediaPlaylist(mediaPlaylistText);
    const segmentBlobs: Blob[] = [];
    for (const { filename } of playlist.segmentEntries) {
      segmentBlobs.push(new Blob([await this.instance.readFile(filename)], { type: "video/MP2T" }));
    }
    return { masterPlaylistText, mediaPlaylistText, ...playlist, segmentBlobs };
  }

  private createInstance(): FfmpegInstance {
    const instance = new FfmpegInstance();
    instance.onLog((line) => this.logs.push(line));
    return instance;
  }

  /** Runs a command on input files that exist only while it runs. Resolves with the exit code. */
  private async execOn(inputs: Record<string, Uint8Array>, args: string[]): Promise<number> {
    try {
      for (const [name, bytes] of Object.entries(inputs)) await this.instance.writeFile(name, bytes);
      return await this.instance.exec(args);
    } finally {
      await this.instance.deleteFiles(...Object.keys(inputs));
    }
  }

  private async run(operation: string, args: string[]): Promise<void> {
    const logMark = this.logs.length;
    const exitCode = await this.instance.exec(args);
    if (exitCode !== 0) throw this.execError(operation, exitCode, logMark);
  }

  /** `logMark` is the length of `logs` before the command. */
  execError(operation: string, exitCode: number, logMark: number): Error {
    const logLines = this.logs.slice(logMark);
    const lastLines = logLines.slice(-30).join("\n");
    console.error(
      `[FfmpegManager] ${operation} failed (exit ${exitCode}). Last ffmpeg log lines:\n${lastLines}`,
    );
    const telling = logLines.find((line) => /error|invalid|not supported|could not|failed/i.test(line));
    return new Error(
      `ffmpeg ${operation} failed (exit code ${exitCode})${telling ? ` — ${telling.slice(0, 200)}` : ""}`,
    );
  }

  private async takeOutput(name: string, emptyMessage: string): Promise<Bytes> {
    const bytes = await this.instance.readFile(name);
    await this.instance.deleteFiles(name);
    if (bytes.length === 0) throw new Error(emptyMessage);
    return bytes;
  }

  private async readText(name: string): Promise<string> {
    return new TextDecoder().decode(await this.instance.readFile(name));
  }
}

function hlsOutputArgs(hlsTime: number, flagArgs: string[] = []): string[] {
  return [
    ...argv(`-shortest -f hls -hls_time ${hlsTime} -hls_list_size 0`),
    ...flagArgs,
    // Packed together, audio frames lose their own times, and with them the gaps that a recording can have.
    ...argv("-hls_segment_options pes_payload_size=0"),
    ...["-master_pl_name", MASTER_PLAYLIST, MEDIA_PLAYLIST],
  ];
}

export const segmentEncodeArgs = (options: EncodeOptions, copyAudio: boolean) => [
  ...videoFilterArgs(options.videoFilter),
  ...VIDEO_ENCODE_ARGS,
  ...(options.fpsArgs ?? []),
  ...(options.rateArgs ?? []),
  ...transcodeAudioArgs(copyAudio),
  ...argv("-f mpegts"),
];

function rangeEncodeArgs(options: RangeEncodeOptions, seconds: number): string[] {
  const { hasAudio, mix, profileArgs = [], rateArgs = [], fpsArgs = [] } = options;
  const rangeAudioArgs = hasAudio ? aacEncodeArgs(mix) : ["-an"];
  return [
    ...VIDEO_ENCODE_ARGS,
    ...profileArgs,
    ...rateArgs,
    ...fpsArgs,
    ...rangeAudioArgs,
    // Each audio frame apart, so that what lies before the video can be told from the rest.
    ...argv(`-t ${seconds} -f mpegts -pes_payload_size 0`),
  ];
}

function parseMediaPlaylist(text: string): Pick<HlsOutput, "segmentEntries" | "headerLines"> {
  const segmentEntries: HlsOutput["segmentEntries"] = [];
  const headerLines: string[] = [];
  let open: HlsOutput["segmentEntries"][number] | undefined;
  for (const line of text.split("\n").map((line) => line.trim())) {
    if (open && line.startsWith("#")) open.tags.push(line);
    else if (open) {
      open.filename = line;
      open = undefined;
    } else if (line.startsWith("#EXTINF:")) {
      open = { tags: [line], filename: "" };
      segmentEntries.push(open);
    } else if (line && line !== "#EXT-X-ENDLIST") headerLines.push(line);
  }
  return { segmentEntries, headerLines };
}
