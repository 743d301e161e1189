import { HeadphoneOff, Headphones } from "lucide-react";
import { shareAudioAtom } from "../../stores/consoleState";
import { useAtomValue } from "../../stores/sharedStore";
import { IconButton } from "../../ui/IconButton";
import { shareAudio } from "./shareAudio";

/** What viewers hear. A loudspeaker stands for the presenter's own volume. */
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
      {shared ? <Headphones size={16} /> : <HeadphoneOff size={16} />}
    </IconButton>
  );
}
