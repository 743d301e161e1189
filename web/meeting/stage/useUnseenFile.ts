import { pipelineForDamType } from "../../analytics/sourceVocabulary";
import { withPlaybackAnalytics } from "../../playback/sync/playbackAnalytics";
import type { PlaybackControls } from "../../playback/sync/playbackState";
import { buildPlaybackCommand, type PlaybackControl } from "../../playback/sync/reconcilePlaybackRecord";
import { usePlaybackRecord } from "../../playback/sync/usePlaybackRecord";
import type { PlaybackRecord } from "../../realtime/events/playback";
import { useAtomValue } from "../../stores/sharedStore";
import { unseenFileAtom } from "./unseenFile";

export interface UnseenFile {
  record: PlaybackRecord;
  /** Seconds of the file. */
  readPosition(): number;
  controls: PlaybackControls;
}

/** Without a player, the room's record alone says where the film stands. */
export function useUnseenFile(): UnseenFile | null {
  const { roomId = null, file } = useAtomValue(unseenFileAtom) ?? {};
  const { record, positionAt, channel } = usePlaybackRecord(roomId);
  if (!roomId || record?.kind !== "file") return null;

  const readPosition = () => positionAt() ?? record.anchorPos;
  const send = (control: PlaybackControl, position = readPosition(), loop = record.loop) =>
    channel.control(roomId, buildPlaybackCommand(control, position, loop));
  const controls: PlaybackControls = {
    play: () => send("play"),
    pause: () => send("pause"),
    seek: (position) => send("seek", position),
    forward: (position) => send("forward", position),
    previous: (position) => send("backward", position),
    loop: (on) => send("loop", undefined, on),
  };
  const context = () => ({ pipeline: pipelineForDamType(file?.damType), roomId, mediaTime: readPosition() });
  return { record, readPosition, controls: withPlaybackAnalytics(controls, context) };
}
