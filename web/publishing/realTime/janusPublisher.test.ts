// @vitest-environment jsdom
import { afterEach, expect, test, vi } from "vitest";
import type { GatewayMessage, GatewayRequest } from "../../webrtc/janusMessages";
import { JanusSession } from "../../webrtc/janusSession";
import { JanusPublisher } from "./janusPublisher";

const HANDLE = 7;
const ANSWER = { janus: "event", jsep: { type: "answer", sdp: "v=0" } } as const;
const event = (data: Record<string, unknown>) => ({ janus: "event", plugindata: { data } });

afterEach(() => void vi.unstubAllGlobals());

class FakeConnection extends EventTarget {
  localDescription = { type: "offer", sdp: "v=0" };
  remoteDescription: unknown = null;
  readonly candidates: string[] = [];
  addTrack() {}
  close() {}
  getSenders = () => [];
  getTransceivers = () => [{ sender: { track: { kind: "video" } }, setCodecPreferences() {} }];
  getStats = async () => new Map();
  createOffer = async () => this.localDescription;
  setLocalDescription = async () => {};
  async setRemoteDescription(description: unknown) {
    this.remoteDescription = description;
    this.dispatchEvent(new Event("signalingstatechange"));
  }
  async addIceCandidate({ candidate }: RTCIceCandidateInit) {
    if (!this.remoteDescription) throw new DOMException("No remote description", "InvalidStateError");
    this.candidates.push(candidate ?? "");
  }
}

/** Replies to configure requests from a script, and confirms a hangup as the gateway does. */
class ScriptedSession extends JanusSession {
  readonly sent: string[] = [];
  answers: GatewayMessage[] = [];
  override getSessionId = () => 1;
  trickle = (candidate: string) =>
    this.emit("trickle", { handleId: HANDLE, candidate: { candidate, sdpMid: "0", sdpMLineIndex: 0 } });
  hangUp = (handleId: number) => this.emit("hangup", { handleId, reason: "Janus API" });
  override send({ janus }: GatewayRequest) {
    this.sent.push(janus);
    if (janus !== "hangup") return;
    queueMicrotask(() => this.hangUp(HANDLE));
    setTimeout(() => this.sent.push("agent closes"), 20);
  }
  override async sendTransaction({ body }: GatewayRequest): Promise<GatewayMessage> {
    if (!body) return { janus: "success", data: { id: HANDLE } };
    const { request, videocodec = "any" } = body as { request: string; videocodec?: string };
    if (request === "join") return event({ videoroom: "joined", id: 3 });
    this.sent.push(`${request} ${videocodec}`);
    return this.answers.shift() ?? ANSWER;
  }
}

async function joined(...answers: GatewayMessage[]) {
  vi.stubGlobal("RTCPeerConnection", FakeConnection);
  vi.stubGlobal("RTCRtpSender", { getCapabilities: () => ({ codecs: [{ mimeType: "video/H264" }] }) });
  const session = Object.assign(new ScriptedSession({ onReconnectRejoin() {} }), { answers });
  const publisher = new JanusPublisher(session);
  const onHangup = vi.fn();
  publisher.on("hangup", onHangup);
  await publisher.joinRoom({ roomId: "12" });
  const stream = { getTracks: () => [] } as unknown as MediaStream;
  const publish = () =>
    publisher.publish(stream, { preferredVideoCodecs: ["H264"], pinPreferredVideoCodec: true });
  return { session, publisher, publish, onHangup };
}

test("a refused codec is retried after a hangup that doesn't end the publish", async () => {
  const { session, publisher, publish, onHangup } = await joined(event({ error_code: 430 }));
  await publish();
  expect(session.sent).toEqual(["configure h264", "hangup", "agent closes", "configure any"]);
  expect(publisher.getPeerConnection()?.remoteDescription).toEqual(ANSWER.jsep);
  session.hangUp(HANDLE + 1);
  expect(onHangup).not.toHaveBeenCalled();
  session.hangUp(HANDLE);
  expect(onHangup).toHaveBeenCalledOnce();
});

test("another refusal fails with the room's code and text", async () => {
  const { publish } = await joined(event({ error_code: 432, error: "Room is full" }));
  await expect(publish()).rejects.toThrow("No JSEP answer in configure response (code: 432) Room is full");
});

test("candidates that come before the gateway's description are kept for it", async () => {
  const { session, publisher, publish } = await joined();
  const published = publish();
  session.trickle("first");
  session.trickle("second");
  await published;
  session.trickle("third");
  await vi.waitFor(() =>
    expect((publisher.getPeerConnection() as unknown as FakeConnection).candidates).toEqual([
      "first",
      "second",
      "third",
    ]),
  );
});
