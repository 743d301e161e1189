import type { MediaOutput } from "./mediaFeed";
import { openPeerConnection, type PeerConnection } from "./wrtc";

interface PreviewClient {
  connectionId: string;
  connection: PeerConnection;
  output: MediaOutput;
}

interface PreviewListener {
  /** A viewer's connection is up and wants frames, or no longer. */
  connected(output: MediaOutput): void;
  disconnected(output: MediaOutput): void;
  candidate(clientId: string, candidateJson: string): void;
  changed(): void;
}

/** With the addresses of this machine alone, gathering takes a few milliseconds. */
const GATHERING_TIMEOUT_MS = 300;

/** Shows the page of the same machine what is being captured. A client's new offer replaces its connection. */
export class LoopbackPreview {
  private readonly clients = new Map<string, PreviewClient>();
  private count = 0;

  constructor(private readonly listener: PreviewListener) {}

  get state(): "disconnected" | "connecting" | "connected" {
    const states = [...this.clients.values()].map(({ connection }) => connection.connectionState);
    if (states.includes("connected")) return "connected";
    return states.length > 0 ? "connecting" : "disconnected";
  }

  /** The reply for the page: JSON with `answerSdp` and `connectionId`. */
  async answer(offerSdp: string, clientId: string): Promise<string> {
    this.disconnect(clientId);
    const connectionId = `preview-${++this.count}`;
    const { connection, output } = openPeerConnection([]);
    this.clients.set(clientId, { connectionId, connection, output });
    connection.onconnectionstatechange = () => {
      if (connection.connectionState === "connected") this.listener.connected(output);
      if (connection.connectionState === "failed") this.disconnect(connectionId);
      this.listener.changed();
    };

    // The page ignores candidates that arrive before the answer: the answer holds those known by then.
    let isAnswered = false;
    connection.onicecandidate = ({ candidate }) => {
      if (!candidate?.candidate || !isAnswered) return;
      const { sdpMid, sdpMLineIndex } = candidate;
      const line = { candidate: candidate.candidate, sdpMid, sdpMLineIndex };
      this.listener.candidate(clientId, JSON.stringify(line));
    };
    await connection.setRemoteDescription({ type: "offer", sdp: withVp9First(offerSdp) });
    await connection.setLocalDescription(await connection.createAnswer());
    await gatheringEnd(connection);
    isAnswered = true;
    return JSON.stringify({ answerSdp: connection.localDescription?.sdp ?? "", connectionId });
  }

  addCandidate(candidate: string, sdpMid: string | null, sdpMLineIndex: number | null, id: string): void {
    if (!candidate) return;
    // A name that only its own browser can resolve is refused; the connection comes up without it.
    this.find(id)
      ?.client.connection.addIceCandidate({ candidate, sdpMid, sdpMLineIndex })
      .catch(() => {});
  }

  disconnect(id: string): void {
    const found = this.find(id);
    if (!found) return;
    this.clients.delete(found.clientId);
    this.listener.disconnected(found.client.output);
    found.client.connection.close();
    this.listener.changed();
  }

  private find(id: string) {
    for (const [clientId, client] of this.clients) {
      if (clientId === id || client.connectionId === id) return { clientId, client };
    }
    return undefined;
  }
}

/** The first codec of the offer is sent. Chromium shows VP8, its own first, as BT.601: not the viewers' colours. */
function withVp9First(sdp: string): string {
  const vp9 = /^a=fmtp:(\d+) profile-id=0/m.exec(sdp)?.[1];
  if (!vp9) return sdp;
  return sdp.replace(/^(m=video \S+ \S+) (.*)/m, (_line, head: string, formats: string) =>
    [head, vp9, ...formats.split(" ").filter((format) => format !== vp9)].join(" "),
  );
}

function gatheringEnd(connection: PeerConnection): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, GATHERING_TIMEOUT_MS);
    const check = () => {
      if (connection.iceGatheringState !== "complete") return;
      clearTimeout(timer);
      resolve();
    };
    connection.onicegatheringstatechange = check;
    check();
  });
}
