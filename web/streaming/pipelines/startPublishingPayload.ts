import type { IceServer, StartPublishingPayload } from "../../../src/shared/desktopApi";
import type { PublisherSeat } from "../../api/meetingApi";

export interface PublishRoute {
  /** Address of the accelerator, when the service has one. */
  anycastIp: string | null;
  isThroughAccelerator: boolean;
  iceServers: IceServer[];
}

export interface PublishTarget {
  roomId: string;
  seat: Pick<PublisherSeat, "server" | "pin">;
  route: PublishRoute;
  /** The page's URL as the desktop app opened it. */
  startUrl?: string | null;
  userId: string | null;
  hdrEnabled: boolean;
}

function originOf(address: string | null | undefined): string | undefined {
  if (!address) return undefined;
  try {
    return new URL(address).origin;
  } catch (error) {
    console.warn("[useStreamingConnection] The start address cannot be read:", error);
    return undefined;
  }
}

export function startPublishingPayload(target: PublishTarget): StartPublishingPayload {
  const { roomId, seat, route, startUrl, userId, hdrEnabled } = target;
  const { anycastIp, isThroughAccelerator, iceServers } = route;
  const pin = seat.pin === undefined ? undefined : String(seat.pin);
  const origin = originOf(startUrl);
  const room = { ...(pin && { pin }), ...(origin && { origin }) };
  return {
    "streaming.roomId": roomId,
    "streaming.janusUrl": seat.server.wsUrl,
    ...(userId && { "streaming.userId": userId }),
    "video.hdrEnabled": hdrEnabled,
    ...(pin && { "streaming.pin": pin }),
    ...(origin && { "streaming.origin": origin }),
    ...((pin || origin) && { streaming: room }),
    iceServer: iceServers,
    ...(anycastIp && { gaFilter: { gaIp: anycastIp, enabled: isThroughAccelerator } }),
  };
}
