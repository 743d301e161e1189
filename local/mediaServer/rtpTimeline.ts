export interface RtpPacket {
  /** Ticks since the track's first packet. */
  time: number;
  sequence: number;
  /** The packet ends its frame. */
  hasMarker: boolean;
  payload: Buffer;
}

/** After a standstill of the sender, all packets are later than this, and for longer. After one on the way, only the first. */
const STANDSTILL_MS = 500;

/** Reads one track's RTP packets (RFC 3550), and puts them on a timeline that starts at 0. */
export class RtpTimeline {
  /**
   * When the track's time 0 was, in Unix milliseconds. The gateway forwards no sender reports, so the packet
   * with the shortest way here tells it.
   */
  startedAt = Number.POSITIVE_INFINITY;
  private lateSince: number | undefined;
  private lastTimestamp: number | undefined;
  private ticks = 0;

  constructor(private readonly clockRate: number) {}

  read(packet: Buffer, now = Date.now()): RtpPacket | undefined {
    if (packet.length < 12) return undefined;
    const flags = packet.readUInt8(0);
    let start = 12 + (flags & 0x0f) * 4;
    if (flags & 0x10 && start + 4 <= packet.length) start += 4 + 4 * packet.readUInt16BE(start + 2);
    const padding = flags & 0x20 ? packet.readUInt8(packet.length - 1) : 0;
    if (start > packet.length - padding) return undefined;

    const timestamp = packet.readUInt32BE(4);
    // A key frame may take seconds to arrive: only a frame's first packet tells the delay.
    if (timestamp !== this.lastTimestamp) {
      // The difference as a signed 32-bit number, because the timestamp wraps around.
      this.ticks += (timestamp - (this.lastTimestamp ?? timestamp)) | 0;
      this.lastTimestamp = timestamp;
      this.noteArrival(now, now - (this.ticks / this.clockRate) * 1000);
    }
    return {
      time: this.ticks,
      sequence: packet.readUInt16BE(2),
      hasMarker: (packet.readUInt8(1) & 0x80) !== 0,
      payload: packet.subarray(start, packet.length - padding),
    };
  }

  private noteArrival(now: number, startedAt: number): void {
    if (startedAt < this.startedAt + STANDSTILL_MS) {
      this.startedAt = Math.min(this.startedAt, startedAt);
      this.lateSince = undefined;
      return;
    }
    // The clock of a sound stops with its page, and goes on where it stood.
    this.lateSince ??= now;
    if (now - this.lateSince > STANDSTILL_MS) this.startedAt = startedAt;
  }
}
