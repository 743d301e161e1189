import { io, type Socket } from "socket.io-client";

/** A connection to a meeting without a page. */
export async function joinMeeting(origin: string, meetingId: string, token: string): Promise<Socket> {
  const socket = io(origin, {
    path: "/api/socket.io/",
    transports: ["websocket"],
    forceNew: true,
    auth: { token },
    query: { meetingId, platform: "web" },
  });
  await new Promise<void>((resolve) => socket.once("connect", resolve));
  return socket;
}
