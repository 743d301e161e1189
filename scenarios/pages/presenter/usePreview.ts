import { useEffect, useRef, useState } from "react";
import { readFrameNumber } from "../../../local/engine/testPicture";
import { desktopBridge } from "../../../web/platform/desktopBridge";

const CLIENT_ID = "desktop-preview";

/** Shows what the engine captures, and reads the number that is written into each frame. */
export function usePreview() {
  const video = useRef<HTMLVideoElement>(null);
  const [frame, setFrame] = useState<number>();

  useEffect(() => {
    const desktop = desktopBridge();
    const element = video.current;
    if (!desktop || !element) return;
    const connection = new RTCPeerConnection();
    connection.addTransceiver("video", { direction: "recvonly" });
    connection.addTransceiver("audio", { direction: "recvonly" });
    connection.ontrack = ({ streams }) => {
      element.srcObject = streams[0] ?? null;
    };
    let connectionId: string | undefined;
    const negotiate = async () => {
      await connection.setLocalDescription();
      const answer = await desktop.local.handleOffer(connection.localDescription?.sdp ?? "", CLIENT_ID);
      if (!answer.answerSdp) throw new Error(answer.error);
      connectionId = answer.connectionId;
      await connection.setRemoteDescription({ type: "answer", sdp: answer.answerSdp });
    };
    connection.onicecandidate = ({ candidate }) => {
      if (!candidate?.candidate) return;
      const { sdpMid, sdpMLineIndex } = candidate;
      void desktop.local.handleIceCandidate(candidate.candidate, sdpMid, sdpMLineIndex, CLIENT_ID);
    };
    const end = desktop.local.onIceCandidate((clientId, json) => {
      if (clientId === CLIENT_ID) void connection.addIceCandidate(JSON.parse(json));
    });
    void negotiate();

    const canvas = new OffscreenCanvas(320, 180);
    const context = canvas.getContext("2d", { willReadFrequently: true });
    const read = () => {
      if (!context) return;
      context.drawImage(element, 0, 0, canvas.width, canvas.height);
      const { data } = context.getImageData(0, 0, canvas.width, canvas.height);
      const lumaAt = (x: number, y: number) =>
        data[4 * (Math.floor(y * canvas.height) * canvas.width + Math.floor(x * canvas.width)) + 1] ?? 0;
      setFrame(readFrameNumber(lumaAt, canvas.width / canvas.height));
      next = element.requestVideoFrameCallback(read);
    };
    let next = element.requestVideoFrameCallback(read);
    return () => {
      element.cancelVideoFrameCallback(next);
      end();
      void desktop.local.disconnect(connectionId ?? CLIENT_ID);
      connection.close();
    };
  }, []);

  return { video, frame };
}
