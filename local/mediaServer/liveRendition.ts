import { EventEmitter, once } from "node:events";
import { type ContentKey, encryptInit, encryptSegment, hlsKeyTag } from "../media/commonEncryption";
import type { Part } from "./fragments";

const PART_TARGET_SECONDS = 0.25;
const HOLD_BACK_SECONDS = 0.75;
/** Publishers send a key frame every 0.2 s at first, then every second: not each one begins a segment. */
const MIN_SEGMENT_SECONDS = 0.8;
const TARGET_DURATION_SECONDS = 2;
/** At the live edge. Older segments are only listed whole. */
const SEGMENTS_WITH_PARTS = 4;
const MAX_SEGMENTS = 16;
/** A player that asks for a part which never comes gets the playlist as it is. */
const MAX_HOLD_MS = 6_000;

export interface Segment {
  sequence: number;
  startSeconds: number;
  seconds: number;
  parts: Part[];
}

/** Which part of which segment a held playlist request waits for. */
export interface PlaylistPosition {
  sequence?: number;
  part?: number;
}

interface RenditionOptions {
  /** Begins the names of its files. */
  name: string;
  /** Unix milliseconds of the timeline's 0. */
  startedAt(): number;
  /** With a key only encrypted parts are ever kept. */
  key?: ContentKey;
  firstSequence?: number;
}

/** One track of a running share: its latest segments, and their low-latency playlist. */
export class LiveRendition {
  private readonly changes = new EventEmitter().setMaxListeners(0);
  private readonly segments: Segment[] = [];
  private clearInit: Buffer | undefined;
  private isEnded = false;

  constructor(private readonly options: RenditionOptions) {}

  setInit(init: Buffer): void {
    this.clearInit = init;
  }

  add(part: Part): void {
    const { key } = this.options;
    const kept =
      key && this.clearInit ? { ...part, bytes: encryptSegment(part.bytes, this.clearInit, key) } : part;
    let open = this.segments.at(-1);
    if (!open || (part.isKey && open.seconds >= MIN_SEGMENT_SECONDS)) {
      const sequence = open ? open.sequence + 1 : (this.options.firstSequence ?? 0);
      open = { sequence, startSeconds: part.startSeconds, seconds: 0, parts: [] };
      this.segments.push(open);
      if (this.segments.length > MAX_SEGMENTS) this.segments.shift();
    }
    open.parts.push(kept);
    open.seconds += part.seconds;
    this.changes.emit("change");
  }

  end(): void {
    this.isEnded = true;
    this.changes.emit("change");
  }

  /** For a decoder that starts now: each begins with a key frame. */
  recentSegments(): readonly Segment[] {
    return this.segments.slice(-2);
  }

  init(): Buffer | undefined {
    const { key } = this.options;
    return key && this.clearInit ? encryptInit(this.clearInit, key) : this.clearInit;
  }

  /**
   * Returns the playlist once it holds the position, or once a player can start from it. Undefined when the
   * share has ended.
   */
  async playlist({ sequence, part }: PlaylistPosition): Promise<string | undefined> {
    const wanted = sequence ?? (this.options.firstSequence ?? 0) + 1;
    const wantedPart = part ?? (sequence === undefined ? 0 : Number.POSITIVE_INFINITY);
    const signal = AbortSignal.timeout(MAX_HOLD_MS);
    while (!this.isEnded && !signal.aborted && !this.has(wanted, wantedPart)) {
      await once(this.changes, "change", { signal }).catch(() => {});
    }
    return this.isEnded || this.segments.length < 2 ? undefined : this.writePlaylist();
  }

  /** Returns the bytes of an init segment, a segment or a part by its name in the playlist. */
  file(name: string): Buffer | undefined {
    if (this.isEnded) return undefined;
    if (name === `${this.options.name}_init.mp4`) return this.init();
    const [, owner, sequence, part] = /^(\w+?)_(\d+)(?:_(\d+))?\.mp4$/.exec(name) ?? [];
    if (owner !== this.options.name) return undefined;
    const segment = this.segments.find((one) => one.sequence === Number(sequence));
    const parts = part === undefined ? segment?.parts : segment?.parts.slice(Number(part), Number(part) + 1);
    return parts?.length ? Buffer.concat(parts.map(({ bytes }) => bytes)) : undefined;
  }

  private has(sequence: number, part: number): boolean {
    const open = this.segments.at(-1);
    if (!open) return false;
    return open.sequence > sequence || (open.sequence === sequence && open.parts.length > part);
  }

  private writePlaylist(): string {
    const { name, key, startedAt } = this.options;
    const open = this.segments.at(-1) as Segment;
    const lines = [
      "#EXTM3U",
      "#EXT-X-VERSION:9",
      `#EXT-X-TARGETDURATION:${TARGET_DURATION_SECONDS}`,
      `#EXT-X-PART-INF:PART-TARGET=${PART_TARGET_SECONDS}`,
      `#EXT-X-SERVER-CONTROL:CAN-BLOCK-RELOAD=YES,PART-HOLD-BACK=${HOLD_BACK_SECONDS}`,
      `#EXT-X-MEDIA-SEQUENCE:${this.segments[0]?.sequence}`,
      `#EXT-X-MAP:URI="${name}_init.mp4"`,
      ...(key ? [hlsKeyTag(key)] : []),
    ];
    for (const segment of this.segments) {
      const { sequence, startSeconds, seconds, parts } = segment;
      const date = new Date(startedAt() + startSeconds * 1000).toISOString();
      lines.push(`#EXT-X-PROGRAM-DATE-TIME:${date}`);
      if (open.sequence - sequence < SEGMENTS_WITH_PARTS) {
        for (const [index, part] of parts.entries()) {
          const independent = part.isKey ? ",INDEPENDENT=YES" : "";
          const uri = `${name}_${sequence}_${index}.mp4`;
          lines.push(`#EXT-X-PART:DURATION=${part.seconds.toFixed(5)},URI="${uri}"${independent}`);
        }
      }
      if (segment !== open) lines.push(`#EXTINF:${seconds.toFixed(5)},`, `${name}_${sequence}.mp4`);
    }
    return `${lines.join("\n")}\n`;
  }
}
