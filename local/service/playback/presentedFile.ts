import type { DamMetadata } from "../../../web/realtime/events/files";
import type { PlaybackRecord } from "../../../web/realtime/events/playback";
import type { PresentableFile } from "../media/presentableFiles";

/** The file as a viewer gets it. It agrees with the record, which the viewer receives separately. */
export function describeFile({ media }: PresentableFile, record: PlaybackRecord): DamMetadata {
  const { anchorPos, progressive, loop } = record;
  return {
    ...media,
    duration: record.duration,
    isLooping: loop,
    playbackState: {
      action: record.state === "playing" ? "play" : "pause",
      videoTime: anchorPos,
      updatedAt: record.anchorServerMs,
      isLooping: loop,
      ...(progressive &&
        !record.sealed && {
          localPlaylistPosition: progressive.localPos + (anchorPos - progressive.assetPos),
          progressiveAtServerMs: progressive.atServerMs,
        }),
    },
  };
}
