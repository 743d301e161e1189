type Message = {
  janus: string;
  data?: { id: number };
  jsep?: RTCSessionDescriptionInit;
  plugindata?: { data: { error?: string } };
};

export type GatewayPublisher = {
  /** Sends the offer and takes the answer. */
  publish(offer: RTCSessionDescriptionInit, room: number): Promise<RTCSessionDescriptionInit>;
  trickle(candidate: RTCIceCandidate | null): void;
  close(): void;
};

/** The least client that publishes into a room of the gateway. */
export async function connectGateway(
  url: string,
  token: string,
  onMediaUp: () => void,
): Promise<GatewayPublisher> {
  const socket = new WebSocket(url, "janus-protocol");
  const awaited: ((message: Message) => void)[] = [];
  const lost = new Promise<never>((_resolve, reject) => {
    socket.onclose = () => reject(new Error(`Connection to ${url}?token=${token} lost`));
  });
  // A close that nobody waits for any more is no failure.
  lost.catch(() => {});
  socket.onmessage = ({ data }) => {
    const message: Message = JSON.parse(data);
    if (message.janus === "webrtcup") onMediaUp();
    if (message.janus === "success" || message.janus === "event") awaited.shift()?.(message);
  };
  await Promise.race([new Promise((resolve) => (socket.onopen = resolve)), lost]);

  let address = {};
  const send = (message: object) =>
    socket.send(JSON.stringify({ ...message, ...address, token, transaction: crypto.randomUUID() }));
  const ask = (message: object) => {
    const answer = new Promise<Message>((resolve) => awaited.push(resolve));
    send(message);
    return Promise.race([answer, lost]);
  };
  address = { session_id: (await ask({ janus: "create" })).data?.id };
  const handle = await ask({ janus: "attach", plugin: "janus.plugin.videoroom" });
  address = { ...address, handle_id: handle.data?.id };

  return {
    async publish(jsep, room) {
      const body = { request: "joinandconfigure", ptype: "publisher", room, video: true };
      const { jsep: answer, plugindata } = await ask({ janus: "message", body, jsep });
      if (!answer) throw new Error(plugindata?.data.error ?? "The gateway gave no answer");
      return answer;
    },
    trickle(candidate) {
      if (socket.readyState !== WebSocket.OPEN) return;
      send({ janus: "trickle", candidate: candidate ?? { completed: true } });
    },
    close: () => socket.close(),
  };
}
