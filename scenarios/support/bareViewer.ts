export interface RoomAddress {
  wsUrl: string;
  token: string;
  room: number;
  pin: string;
  /** Cuts the trailers off a file's frames, and buffers for as long as the meeting page does. */
  isFile?: boolean;
  /** How long those are; 12 bytes from the desktop application, none from a bare page. */
  trailerBytes?: number;
}

/**
 * A minimal viewer; it runs in the page and cannot use anything from this file. Returns
 * the milliseconds until the first frame.
 */
export async function watchBarely({
  wsUrl,
  token,
  room,
  pin,
  isFile,
  trailerBytes = 12,
}: RoomAddress): Promise<number> {
  const startedAt = performance.now();
  const video = document.createElement("video");
  Object.assign(video, { muted: true, autoplay: true });
  document.body.append(video);
  const firstFrame = new Promise<number>((resolve, reject) => {
    // The callback's own time is that of the page's last refresh, which on an idle page is long ago.
    video.requestVideoFrameCallback((_now, { presentationTime }) => resolve(presentationTime - startedAt));
    setTimeout(() => reject(new Error("No picture within 30 s")), 30_000);
  });

  // biome-ignore lint/suspicious/noExplicitAny: messages are taken as they come
  type Message = any;
  const socket = new WebSocket(wsUrl, "janus-protocol");
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  const waiting = new Map<string, (answer: Message) => void>();
  socket.addEventListener("message", ({ data }) => {
    const message = JSON.parse(data);
    if (message.janus !== "ack") waiting.get(message.transaction)?.(message);
  });
  let number = 0;
  const ask = (message: object) => {
    const transaction = String(++number);
    socket.send(JSON.stringify({ ...message, token, transaction }));
    return new Promise<Message>((resolve) => waiting.set(transaction, resolve));
  };
  const session_id = (await ask({ janus: "create" })).data.id;
  const plugin = { janus: "attach", session_id, plugin: "janus.plugin.videoroom" };
  const handle_id = (await ask(plugin)).data.id;
  const say = (body: object, jsep?: object) => ask({ janus: "message", session_id, handle_id, body, jsep });
  const { participants } = (await say({ request: "listparticipants", room })).plugindata.data;
  const feed = participants.find((one: Message) => one.publisher).id;

  const connection = new RTCPeerConnection({ encodedInsertableStreams: isFile } as RTCConfiguration);
  connection.ontrack = ({ streams, receiver, track }) => {
    if (isFile) {
      receiver.jitterBufferTarget = 500;
      const { readable, writable } = (receiver as Message).createEncodedStreams();
      const strip = new TransformStream<RTCEncodedVideoFrame>({
        transform(frame, output) {
          if (track.kind === "video") frame.data = frame.data.slice(0, frame.data.byteLength - trailerBytes);
          output.enqueue(frame);
        },
      });
      readable.pipeThrough(strip).pipeTo(writable);
    }
    video.srcObject = streams[0] ?? null;
  };
  connection.onicecandidate = ({ candidate }) =>
    void ask({ janus: "trickle", session_id, handle_id, candidate: candidate ?? { completed: true } });
  const delay = isFile && { min_delay: 50, max_delay: 60 };
  const { jsep } = await say({
    request: "join",
    room,
    pin,
    ptype: "subscriber",
    streams: [{ feed, ...delay }],
  });
  await connection.setRemoteDescription(jsep);
  await connection.setLocalDescription();
  await say({ request: "start" }, connection.localDescription?.toJSON());
  return firstFrame;
}
