/*
 * Has ffmpeg write MPEG-TS segments straight into the folder of a claimed channel, and submits the
 * growing playlist through `ingestPlaylist` as a page would. `convert` calls `push` while it runs;
 * a last push then takes the closed playlist before the channel becomes ready.
 */
import { mkdir, readFile } from "node:fs/promises";
import { words } from "../../media/runFfmpeg";
import type { Channels } from "../channels/channels";
import { type Conversion, convert, finishedSegments, PLAYABLE_SEGMENTS } from "./convertFilm";

/** Converts a film into a channel that was claimed for it, and closes the channel's playlist. */
export async function convertToChannel(
  channels: Channels,
  { ownerId, channelId }: { ownerId: string; channelId: string },
  conversion: Conversion,
): Promise<void> {
  const { plan, onPlayable, onWhole } = conversion;
  const channel = channels.owned(ownerId, channelId);
  const playlist = channels.fileOf(channel, "stream.m3u8");
  await mkdir(channels.fileOf(channel), { recursive: true });
  channels.update(channel, { hasMaster: true, metadataDuration: plan.duration });

  let pushed = 0;
  async function push(isLast = false): Promise<void> {
    const count = (await finishedSegments(playlist)).length;
    // The last push goes through even without a new segment, because the end tag may be all that
    // was added.
    if (count === 0 || (count === pushed && !isLast)) return;
    // Refused once its owner has released the channel.
    channels.ingestPlaylist(channels.owned(ownerId, channelId), await readFile(playlist, "utf8"));
    const wasPlayable = pushed >= PLAYABLE_SEGMENTS;
    pushed = count;
    if (!wasPlayable && count >= PLAYABLE_SEGMENTS) onPlayable();
  }
  const segments = words(
    "-hls_segment_type mpegts -hls_flags temp_file+program_date_time -hls_segment_filename",
  );
  const output = [...segments, channels.fileOf(channel, "segment_%05d.ts"), playlist];
  await convert(conversion, output, push);

  await push(true);
  if (pushed < plan.segmentDurations.length) throw new Error("The film ended too early.");
  // A film of one or two segments never reaches the threshold in `push`, so it is announced here.
  if (pushed < PLAYABLE_SEGMENTS) onPlayable();
  channels.update(channel, { status: "ready" });
  onWhole();
}
