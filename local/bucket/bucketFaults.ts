import { setTimeout as sleep } from "node:timers/promises";

/** Unused bandwidth is kept this long, which makes up for timers that fire late. */
const BURST_MS = 50;

export interface BucketFault {
  /** A regular expression for the object's key. */
  key: string;
  /** A status to refuse with; "hold" leaves the request unanswered until `clear`; "cut" resets it in mid-body. */
  action: number | "hold" | "cut";
  /** How many requests it applies to; 1 by default. */
  times?: number | "always";
}

/** The network between pages and bucket: a bandwidth that all uploads share, or no connection at all. */
export type Uplink = { bitsPerSecond: number } | "unlimited" | "down";

/** Failures that scenarios inject into the bucket. */
export class BucketFaults {
  uplink: Uplink = "unlimited";
  private faults: { pattern: RegExp; action: BucketFault["action"]; left: number }[] = [];
  private releases: (() => void)[] = [];
  private uplinkFreeAt = 0;

  add({ key, action, times = 1 }: BucketFault): void {
    const left = times === "always" ? Number.POSITIVE_INFINITY : times;
    this.faults.push({ pattern: new RegExp(key), action, left });
  }

  /** Drops all faults and lets held requests proceed. The uplink stays as it is. */
  clear(): void {
    this.faults = [];
    for (const release of this.releases.splice(0)) release();
  }

  take(key: string): BucketFault["action"] | undefined {
    const fault = this.faults.find(({ pattern, left }) => left > 0 && pattern.test(key));
    if (fault) fault.left -= 1;
    return fault?.action;
  }

  untilCleared(): Promise<void> {
    return new Promise((resolve) => this.releases.push(resolve));
  }

  /** Resolves when the bytes would have crossed the uplink; rejects while it is down. */
  async transmit(bytes: number): Promise<void> {
    if (this.uplink === "down") throw new Error("The uplink is down.");
    if (this.uplink === "unlimited") return;
    const now = performance.now();
    const durationMs = (bytes * 8000) / this.uplink.bitsPerSecond;
    this.uplinkFreeAt = Math.max(this.uplinkFreeAt, now - BURST_MS) + durationMs;
    if (this.uplinkFreeAt > now) await sleep(this.uplinkFreeAt - now);
  }
}
