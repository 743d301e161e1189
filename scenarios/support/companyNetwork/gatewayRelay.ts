import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import WebSocket, { WebSocketServer } from "ws";
import { pause } from "../expect";
import type { Certificate } from "./makeCertificate";

const CANDIDATE = /a=candidate:\S+ 1 udp \d+ (\d+\.\d+\.\d+\.\d+) (\d+) typ host.*/i;

interface Connection {
  near: WebSocket;
  far: WebSocket;
}
interface MediaRelay {
  port: number;
  isDropped: boolean;
}
interface Loss {
  /** Whether the media is lost with the signalling. */
  media: boolean;
}

/**
 * A secure way to the gateway for a presenter's signalling and media, which can fail like a network: the
 * connections that exist at that moment die, later ones work.
 */
export async function openGatewayRelay(gatewayUrl: string, certificate: Certificate) {
  const connections = new Set<Connection>();
  /** Outlive the connection over which they were arranged. */
  const media = new Set<MediaRelay>();
  const server = createServer(certificate).listen(0, "127.0.0.1");
  await once(server, "listening");
  const sockets = new WebSocketServer({ server, handleProtocols: () => "janus-protocol" });

  sockets.on("connection", (near) => {
    const far = new WebSocket(gatewayUrl, "janus-protocol");
    const connection: Connection = { near, far };
    connections.add(connection);
    const opened = once(far, "open");
    far.on("error", () => {});
    near.on("message", async (data) => {
      await opened;
      const message = JSON.parse(String(data));
      // The gateway learns the presenter's address from the packets that come through the relay.
      if (message.candidate && !message.candidate.completed) return;
      if (message.jsep) message.jsep.sdp = withoutCandidates(message.jsep.sdp);
      far.send(JSON.stringify(message));
    });
    far.on("message", async (data) => {
      const message = JSON.parse(String(data));
      const [candidate, address, port] = CANDIDATE.exec(message.jsep?.sdp ?? "") ?? [];
      if (candidate && address) {
        const relay = await relayMedia(address, Number(port));
        media.add(relay);
        const own = candidate.replace(` ${port} `, ` ${relay.port} `);
        message.jsep.sdp = withoutCandidates(message.jsep.sdp).replace(/(a=ice-ufrag)/g, `${own}\r\n$1`);
      }
      near.send(JSON.stringify(message));
    });
    near.on("close", () => {
      if (connections.has(connection)) far.close();
    });
    far.on("close", () => {
      if (connections.has(connection)) near.close();
    });
  });

  const dropMedia = (isDropped: boolean) => {
    for (const relay of media) relay.isDropped = isDropped;
  };
  const lose = (loss: Loss, end: (connection: Connection) => void) => {
    for (const connection of connections) {
      connections.delete(connection);
      connection.far.pause();
      end(connection);
    }
    if (!loss.media) return;
    dropMedia(true);
    media.clear();
  };
  return {
    port: (server.address() as AddressInfo).port,
    /** Nothing passes for so long. TCP tries again ever more rarely: its old connections take up to twice as long. */
    async pause(ms: number): Promise<void> {
      const ends = [...connections].flatMap(({ near, far }) => [near, far]);
      for (const end of ends) end.pause();
      dropMedia(true);
      await pause(ms);
      dropMedia(false);
      await pause(ms);
      for (const end of ends) end.resume();
    },
    /** Nothing passes any more, and nobody is told. */
    stall: (loss: Loss) => lose(loss, ({ near }) => near.pause()),
    /** The presenter's system notices the loss; the gateway is not told. */
    closeNearEnds: (loss: Loss) => lose(loss, ({ near }) => near.terminate()),
    close() {
      server.close();
      for (const client of sockets.clients) client.terminate();
    },
  };
}

const withoutCandidates = (sdp: string) => sdp.replace(/a=candidate:.*\r\n/g, "");

async function relayMedia(address: string, gatewayPort: number): Promise<MediaRelay> {
  const open = async (): Promise<Socket> => {
    const socket = createSocket("udp4")
      .on("error", () => {})
      .bind(0, address);
    await once(socket, "listening");
    return socket.unref();
  };
  const [near, far] = await Promise.all([open(), open()]);
  const media = { port: near.address().port, isDropped: false };
  let presenter: { address: string; port: number } | undefined;
  near.on("message", (packet, from) => {
    presenter = from;
    if (!media.isDropped) far.send(packet, gatewayPort, address);
  });
  far.on("message", (packet) => {
    if (!media.isDropped && presenter) near.send(packet, presenter.port, presenter.address);
  });
  return media;
}
