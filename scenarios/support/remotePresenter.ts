import { numberedFrames, publishBarely } from "../../local/engine/barePublisher";
import { connectScriptedPresenter } from "../../local/service/presenters/scriptedPresenter";
import type { Harness } from "./harness";

/**
 * For benches, between two viewers: the encoder sends no second key frame for 300 ms, which would count against whoever
 * comes next.
 */
export const KEY_FRAME_PAUSE_MS = 500;

export interface RemotePresenter {
  /** Takes a seat, sends numbered frames and tells the meeting. Returns the room. */
  start(lock?: {
    forensicWatermarkEnabled?: boolean;
    workspaceSlug?: string;
  }): Promise<{ roomId: string; pin: string }>;
  showWatermark(text: string): void;
  stop(): Promise<void>;
  /** Their gateway connection drops, and they reconnect to the same room. */
  reconnect(): Promise<void>;
  /** The video stops without any notification. */
  fallSilent(): void;
  /** Closes the meeting, with whatever is still presented. */
  leave(): void;
}

/** A remote presenter who publishes into a meeting without a browser. */
export async function openRemotePresenter(
  harness: Harness,
  email: string,
  meetingId: string,
  pictureSize?: { width: number; height: number },
): Promise<RemotePresenter> {
  const code = await harness.control.makeSignInCode(email);
  const presenter = await connectScriptedPresenter({ origin: harness.origin, meetingId, code });
  let endPictures = () => {};
  const fallSilent = () => {
    endPictures();
    endPictures = () => {};
  };
  const leave = () => {
    fallSilent();
    presenter.leave();
  };
  let seat = { roomId: "", pin: "" };
  const publish = async () => {
    const gateway = await harness.service.gateway();
    endPictures = await publishBarely(gateway, Number(seat.roomId), seat.pin, numberedFrames(pictureSize));
  };
  harness.atEnd(leave);
  return {
    async start(lock) {
      await presenter.start({ sourceType: "window", ...lock }, ({ video_room_id: roomId, pin }) => {
        seat = { roomId: String(roomId), pin: String(pin) };
        return publish();
      });
      return seat;
    },
    showWatermark: presenter.showWatermark,
    reconnect() {
      fallSilent();
      return publish();
    },
    async stop() {
      fallSilent();
      await presenter.stop();
    },
    fallSilent,
    leave,
  };
}
