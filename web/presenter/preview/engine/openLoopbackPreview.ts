import type { DesktopApi } from "../../../../src/shared/desktopApi";

/** The engine keeps one connection per client: a new offer replaces the former one. */
const CLIENT_ID = "desktop-preview";

export interface LoopbackListener {
  connectionChanged(state: RTCPeerConnectionState): void;
  /** Called with the stream once it carries frames; with null when they stop. */
  videoChanged(stream: MediaStream | null): void;
  failed(message: string): void;
}

/** Receives the engine's capture over a loopback peer connection. Returns the close function. */
export function openLoopbackPreview(local: DesktopApi["local"], listener: LoopbackListener): () => void {
  const connection = new RTCPeerConnection({ iceServers: [] });
  const ending = new AbortController();
  const { signal } = ending;
  const waitingCandidates: RTCIceCandidate[] = [];
  let connectionId: string | undefined;

  connection.addTransceiver("video", { direction: "recvonly" });
  connection.addTransceiver("audio", { direction: "recvonly" });
  connection.ontrack = ({ track, streams: [stream] }) => {
    if (track.kind !== "video" || !stream) return;
    listener.videoChanged(stream);
    track.addEventListener("ended", () => listener.videoChanged(null), { signal });
  };
  connection.onconnectionstatechange = () => {
    listener.connectionChanged(connection.connectionState);
    if (connection.connectionState === "failed") listener.failed("Connection failed");
  };

  const send = ({ candidate, sdpMid, sdpMLineIndex }: RTCIceCandidate) => {
    // The connection also comes up with fewer candidates.
    local.handleIceCandidate(candidate, sdpMid, sdpMLineIndex, connectionId).catch(() => {});
  };
  connection.onicecandidate = ({ candidate }) => {
    if (!candidate?.candidate) return;
    if (connectionId) send(candidate);
    else waitingCandidates.push(candidate);
  };
  const stopCandidates = local.onIceCandidate((clientId, candidateJson) => {
    if (clientId !== CLIENT_ID) return;
    const add = async () => connection.addIceCandidate(JSON.parse(candidateJson));
    add().catch(() => {});
  });

  const hangUp = (id: string) => local.disconnect(id).catch(() => {});

  async function negotiate(): Promise<void> {
    await connection.setLocalDescription(await connection.createOffer());
    const offer = connection.localDescription?.sdp;
    if (signal.aborted || !offer) return;
    const answer = await local.handleOffer(offer, CLIENT_ID);
    if (signal.aborted) {
      // Nothing else references this late connection, and the engine would keep serving it.
      if (answer?.connectionId) await hangUp(answer.connectionId);
      return;
    }
    if (!answer) throw new Error("No response from backend");
    if (answer.error) {
      console.error("[VideoPreview] Backend error:", answer.error);
      throw new Error(answer.error);
    }
    connectionId = answer.connectionId;
    if (answer.answerSdp) await connection.setRemoteDescription({ type: "answer", sdp: answer.answerSdp });
    if (connectionId) for (const candidate of waitingCandidates.splice(0)) send(candidate);
  }

  negotiate().catch((error: unknown) => {
    if (signal.aborted) return;
    console.error("[VideoPreview] Failed to negotiate connection:", error);
    listener.failed((error instanceof Error && error.message) || "Failed to setup preview");
  });

  return () => {
    if (signal.aborted) return;
    ending.abort();
    stopCandidates();
    connection.close();
    if (connectionId) void hangUp(connectionId);
  };
}
