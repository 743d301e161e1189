import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { HdrTransfer } from "../../../web/media/info/transferClass";
import { Decoder } from "../../engine/decoder";
import type { Picture } from "../../engine/picture";
import { runFfmpeg, words } from "../../media/runFfmpeg";

export const LIVE_SIZE = { width: 640, height: 360 };

type Signal = [red: number, green: number, blue: number];

/** The chart's bars from left to right, as R'G'B' signals from 0 to 1: greys, then colours. */
export const CHART_PATCHES: Signal[] = [
  ...[0.1, 0.25, 0.38, 0.5, 0.58, 0.65, 0.75, 0.9].map((grey): Signal => [grey, grey, grey]),
  [0.55, 0.45, 0.38],
  [0.5, 0.3, 0.3],
  [0.35, 0.5, 0.35],
  [0.3, 0.35, 0.52],
  [0.7, 0.5, 0.4],
  [0.4, 0.55, 0.65],
  [0.52, 0.52, 0.3],
  [0.5, 0.35, 0.5],
];

const FFMPEG_TRANSFERS = { hlg: "arib-std-b67", pq: "smpte2084" };

/** The chart as FFmpeg's input: one frame of float planes, and the filter that tags it as BT.2100. */
export function chartInput(transfer: HdrTransfer) {
  const { width, height } = LIVE_SIZE;
  const planes = Float32Array.from({ length: 3 * width * height }, (_, index) => {
    const greenBlueRed = (Math.floor(index / (width * height)) + 1) % 3;
    return CHART_PATCHES[Math.floor(((index % width) / width) * CHART_PATCHES.length)]?.[greenBlueRed] ?? 0;
  });
  return {
    args: ["-f", "rawvideo", "-pix_fmt", "gbrpf32le", "-s", `${width}x${height}`, "-i", "-"],
    bytes: new Uint8Array(planes.buffer),
    tags: `setparams=range=pc:colorspace=gbr:color_primaries=bt2020:color_trc=${FFMPEG_TRANSFERS[transfer]}`,
  };
}

/** Encodes the chart as 10-bit BT.2100 video, and returns its frame as the engine decodes such a file. */
export async function chartPicture(transfer: HdrTransfer): Promise<Picture> {
  const folder = await mkdtemp(join(tmpdir(), "chart-"));
  try {
    const file = join(folder, "chart.mp4");
    const { args, bytes, tags } = chartInput(transfer);
    const encoding = `-vf ${tags},zscale=m=2020_ncl:r=tv,format=yuv420p10le -c:v libx264 -preset ultrafast -crf 4`;
    const colour = `-colorspace bt2020nc -color_primaries bt2020 -color_trc ${FFMPEG_TRANSFERS[transfer]}`;
    await runFfmpeg([...args, ...words(`${encoding} ${colour}`), file], { input: [bytes] });
    const decoder = new Decoder(["-i", file], LIVE_SIZE, [], { isHdr: true });
    for (; !decoder.isOver; await delay(20)) {
      const picture = decoder.next();
      if (picture) return picture;
    }
    throw new Error("The chart could not be decoded");
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
