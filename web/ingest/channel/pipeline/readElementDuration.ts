import { withTimeout } from "../../../../src/shared/withTimeout";

/** The duration in seconds as the browser's demuxer sees it; 0 when it can't tell in time. */
export async function readElementDuration(file: Blob, timeoutMs: number): Promise<number> {
  const video = document.createElement("video");
  const url = URL.createObjectURL(file);
  const loaded = new Promise<number>((resolve) => {
    video.onloadedmetadata = () => resolve(Number.isFinite(video.duration) ? video.duration : 0);
    video.onerror = () => resolve(0);
  });
  Object.assign(video, { preload: "metadata", src: url });
  const seconds = await withTimeout(loaded, timeoutMs, "metadata").catch(() => 0);
  video.removeAttribute("src");
  video.load();
  URL.revokeObjectURL(url);
  return seconds;
}
