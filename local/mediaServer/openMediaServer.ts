import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { joinGateway, type RoomClient } from "../gateway/roomClient";
import type { Gateway } from "../gateway/startGateway";
import type { ContentKey } from "../media/commonEncryption";
import { Share } from "./share";

/** Key frames of a full HD screen arrive in one burst. */
const RECEIVE_BUFFER_BYTES = 4 * 1024 * 1024;

interface GatewayTrack {
  type: "video" | "audio";
  mid: string;
}

/**
 * Takes screens that browsers send over WHIP, and serves them as low-latency HLS. The gateway terminates the
 * peer connection and forwards its packets here.
 */
export function openMediaServer(gateway: () => Promise<Gateway>) {
  const shares = new Map<string, { share: Share; end(): void }>();

  const end = (id: string) => shares.get(id)?.end();

  return {
    /** Returns the SDP answer. The share ends with its peer connection, or with `end`. */
    async publish(id: string, offer: string, options: { key?: ContentKey } = {}): Promise<string> {
      end(id);
      const running = await gateway();
      const room = await running.createRoom({ publishers: 1, videoCodec: "h264" });
      let client: RoomClient | undefined;
      const sockets: Socket[] = [];
      const release = () => {
        client?.leave();
        for (const socket of sockets.splice(0)) socket.close();
        // A gateway that is gone has taken its rooms along.
        void running.destroyRoom(room).catch(() => {});
      };
      try {
        client = await joinGateway(running.wsUrl, running.signToken());
        const joined = await request(client, { request: "join", room, ptype: "publisher" });
        const description = { type: "offer", sdp: offer, trickle: false } as const;
        const configured = await request(client, { request: "configure" }, description);
        const tracks = configured.data.streams as GatewayTrack[];
        const share = new Share({ hasAudio: tracks.some(({ type }) => type === "audio"), ...options });
        const targets = [];
        for (const { type, mid } of tracks) {
          const socket = createSocket({ type: "udp4", recvBufferSize: RECEIVE_BUFFER_BYTES });
          sockets.push(socket);
          const { tracks: into } = share;
          socket.on("message", (packet) => {
            try {
              if (type === "video") into.addVideo(packet);
              else into.addAudio(packet);
            } catch (error) {
              console.error(`A shared screen can't be read and ends: ${(error as Error).message}`);
              end(id);
            }
          });
          socket.bind(0, "127.0.0.1");
          await once(socket, "listening");
          targets.push({ mid, port: (socket.address() as AddressInfo).port });
        }
        // Before the answer goes out, or the first key frame would be lost.
        await running.forwardRtp(room, Number(joined.data.id), targets);
        if (!configured.jsep) throw new Error("The gateway gave no answer");

        const entry = {
          share,
          end() {
            if (shares.get(id) !== entry) return;
            shares.delete(id);
            share.end();
            release();
          },
        };
        shares.set(id, entry);
        void client.ended.then(entry.end);
        return configured.jsep.sdp;
      } catch (error) {
        release();
        throw error;
      }
    },
    find: (id: string): Share | undefined => shares.get(id)?.share,
    end,
    stop() {
      for (const id of [...shares.keys()]) end(id);
    },
  };
}

export type MediaServer = ReturnType<typeof openMediaServer>;

async function request(
  client: RoomClient,
  body: Record<string, unknown>,
  jsep?: Parameters<RoomClient["ask"]>[1],
) {
  const event = await client.ask(body, jsep);
  const data = event.plugindata?.data ?? {};
  if (data.error) throw new Error(String(data.error));
  return { data, jsep: event.jsep };
}
