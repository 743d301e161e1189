import { activeRoomIdAtom, watchBlockAtom } from "../../stores/meetingRoomState";
import { atom } from "../../stores/sharedStore";
import { lacksPlaybackControlAtom } from "../controlRequests/playbackRights";

/** The stage's room, while this browser can't decrypt its file. */
const undecryptableAtom = atom((get) => {
  const block = get(watchBlockAtom);
  const isFile = block?.reason === "hardware_drm_unsupported" && block.file !== undefined;
  return isFile && block.roomId === get(activeRoomIdAtom) ? block : null;
});

export const isFileUndecryptableAtom = atom((get) => get(undecryptableAtom) !== null);

/** The same, for those who may steer it: a presenter needs no picture to play the film for everybody else. */
export const unseenFileAtom = atom((get) => (get(lacksPlaybackControlAtom) ? null : get(undecryptableAtom)));
