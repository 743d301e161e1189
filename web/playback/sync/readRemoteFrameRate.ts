import { playbackAuthHeaders } from "../../api/playbackAuth";
import type { ByteSource, Bytes } from "../../media/container/sourceFile";
import { readFrameRate } from "./readFrameRate";

/** Holds the header of most films that were written for the web. */
const HEAD_BYTES = 128 * 1024;

/** Reads the frame rate of a film that an element loads itself from the film's header; 0 when unknown. */
export async function readRemoteFrameRate(url: string, signal: AbortSignal): Promise<number> {
  return readFrameRate(await openRemoteFile(url, signal));
}

async function openRemoteFile(url: string, signal: AbortSignal): Promise<ByteSource> {
  async function request(start: number, end: number) {
    const headers = { ...playbackAuthHeaders(url), Range: `bytes=${start}-${end - 1}` };
    const response = await fetch(url, { credentials: "same-origin", headers, signal });
    if (response.status === 206) return response;
    // It may be the whole film.
    await response.body?.cancel();
    throw new Error(`HTTP ${response.status} to a request for a range`);
  }
  const first = await request(0, HEAD_BYTES);
  const size = Number(first.headers.get("Content-Range")?.split("/")[1]);
  if (!(size > 0)) throw new Error("The film's size is unknown");
  const head: Bytes = new Uint8Array(await first.arrayBuffer());
  return {
    size,
    slice: (start, end) => ({
      async arrayBuffer() {
        if (end <= head.length) return head.slice(start, end).buffer;
        return (await request(start, end)).arrayBuffer();
      },
    }),
  };
}
