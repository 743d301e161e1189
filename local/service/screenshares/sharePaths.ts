import type { Seat } from "../meeting/seats";

const serverPathOf = ({ server }: Seat) => `/mediamtx/${server.region}/${server.ipPublic}`;

/**
 * Where viewers find a buffered screenshare. Its protection decides it: what is encrypted or marked exists
 * nowhere else.
 */
export function screensharePathOf(seat: Seat): string {
  if (seat.forensicWatermarkEnabled) return `/forensic/${seat.roomId}/`;
  return `${serverPathOf(seat)}/${seat.drmEnabled ? "drm-hls" : "hls"}/${seat.ingest?.streamId}/`;
}

/** Where its presenter sends it. */
export const ingestPathOf = (seat: Seat) => `${serverPathOf(seat)}/whip/${seat.ingest?.streamId}/`;
