import { Volume2, VolumeX } from "lucide-react";
import { shareAudioAtom } from "../../stores/consoleState";
import { useAtomValue } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { shareAudio } from "./shareAudio";

/** What viewers hear; it stands in place of the presenter's own volume. */
export function AudioShareToggle() {
  const shared = useAtomValue(shareAudioAtom);
  return (
    <IconButton
      label={shared ? "Share with no audio" : "Share with audio"}
      title={shared ? "Sharing with audio" : "Share with audio"}
      pressed={shared}
      // The sign says it already; a filled square is for the panel that is open.
      className="aria-pressed:bg-transparent aria-pressed:hover:bg-hover"
      onClick={() => shareAudio(!shared)}
    >
      {shared ? <Volume2 size={16} /> : <VolumeX size={16} />}
    </IconButton>
  );
}
