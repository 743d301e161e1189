/*
 * A frame that the page redraws loses its RTP timestamp, and with it its time in the file. Its media time is the
 * one value that reaches the element, so the redrawn frame gets its RTP timestamp as that.
 */

const RTP_TICKS_PER_SECOND = 90_000;

type ReceivedFrame = { timestamp: number; metadata?(): { rtpTimestamp?: number } };

/** Returns a function that gives each frame of one stream its timestamp, in microseconds that never wrap. */
export function createRtpClock(): (frame: ReceivedFrame) => number {
  let ticks: number | undefined;
  return (frame) => {
    const rtp = frame.metadata?.().rtpTimestamp;
    if (rtp === undefined) return frame.timestamp;
    ticks = ticks === undefined ? rtp : ticks + ((rtp - ticks) | 0);
    return Math.round((ticks * 1_000_000) / RTP_TICKS_PER_SECOND);
  };
}

export const rtpOfMediaTime = (seconds: number): number => Math.round(seconds * RTP_TICKS_PER_SECOND) >>> 0;
