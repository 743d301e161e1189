import { PreviewTooltip } from "../../playback/controls/previews/PreviewTooltip";
import { SeekBar, versionOf } from "../../playback/controls/seekBar/SeekBar";
import { useUnseenFile } from "./useUnseenFile";

/** The seek bar of a film that this browser can't show. */
export default function UnseenFileBar({ isHidden }: { isHidden: boolean }) {
  const file = useUnseenFile();
  if (!file) return null;
  const { record, readPosition, controls } = file;
  return (
    <SeekBar
      key={record.epoch}
      duration={record.duration ?? 0}
      getTime={readPosition}
      isPlaying={record.state === "playing"}
      version={versionOf(record)}
      onSeek={controls.seek}
      renderPreview={(hover) => <PreviewTooltip {...hover} />}
      isHidden={isHidden}
    />
  );
}
