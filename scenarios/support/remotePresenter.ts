import { publishBarely } from "./barePublisher";
import type { Harness } from "./harness";
import { joinMeeting } from "./joinMeeting";

export interface RemotePresenter {
  /** Takes a seat, sends numbered frames and tells the meeting. Returns the room. */
  start(protection?: { forensicWatermarkEnabled: boolean }): Promise<{ roomId: string; pin: string }>;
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
  const ask = async (path: string, body: object = {}, token = "") => {
    const answer = await fetch(`${harness.origin}/api/v1${path}`, {
      method: "POST",
      headers: { "content-type": "application/json", authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });
    if (!answer.ok) throw new Error(`${path}: ${answer.status} ${await answer.text()}`);
    return answer.json();
  };
  const { token } = await ask(`/auth/exchange?code=${code}`);
  const socket = await joinMeeting(harness.origin, meetingId, token);
  const heartbeat = setInterval(() => socket.emit("publisher-heartbeat", {}), 10_000);
  let endPictures = () => {};
  const fallSilent = () => {
    endPictures();
    endPictures = () => {};
  };
  const leave = () => {
    clearInterval(heartbeat);
    fallSilent();
    socket.close();
  };
  let seat = { roomId: "", pin: "" };
  const publish = async () => {
    const gateway = await harness.service.gateway();
    endPictures = await publishBarely(gateway, Number(seat.roomId), seat.pin, pictureSize);
  };
  harness.atEnd(leave);
  return {
    async start(protection) {
      const wish = { source: "desktop", sourceType: "window", ...protection };
      const { video_room_id: roomId, pin } = await ask("/meeting/lock-publisher-seat", wish, token);
      seat = { roomId: String(roomId), pin };
      await publish();
      socket.emit("publisher-ready", { sourceType: "desktop" });
      return seat;
    },
    reconnect() {
      fallSilent();
      return publish();
    },
    async stop() {
      fallSilent();
      await ask("/meeting/release-publisher-seat", {}, token);
    },
    fallSilent,
    leave,
  };
}
