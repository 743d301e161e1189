import { useAtom } from "../../stores/sharedStore";
import { Button } from "../../ui/Button";
import { NoticeDialog } from "../../ui/NoticeDialog";
import { playbackGrantDialogRoomAtom } from "./playbackRequestStore";

/** Shows only while the room that it was opened for is the active one. */
export function PlaybackGrantedDialog({ activeRoomId }: { activeRoomId: string | undefined }) {
  const [roomId, setRoomId] = useAtom(playbackGrantDialogRoomAtom);
  if (roomId !== activeRoomId) return null;
  const dismiss = () => setRoomId(null);
  return (
    <NoticeDialog
      title="You can use playback"
      body="Admin allowed you to play, pause, and skip the shared video."
      widthPx={420}
      onClose={dismiss}
    >
      <Button onClick={dismiss}>Got it</Button>
    </NoticeDialog>
  );
}
