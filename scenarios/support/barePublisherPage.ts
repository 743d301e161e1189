/**
 * Sends a captured tab or a film's stream to a Janus video room from inside the page. The picture
 * is captured first, then the seat is locked over HTTP; the seat names the room, its pin and the
 * socket's address. Over that socket each request carries a numbered transaction, by which its
 * answer is found, and the session and handle of the first two requests go into all later ones.
 * Offer and answer then start the peer connection, and the teardown is left on `window`.
 */
export interface BarePublish {
  /** The tab that the browser picks, or the film that the page's file input holds. */
  source: "tab" | "film";
}

/**
 * The least that a signed-in page must do to present: take a seat, join its room and send. It runs in the page and
 * cannot use anything from this file. `stopBarely` ends it.
 */
export async function publishBarelyFromPage({ source }: BarePublish): Promise<void> {
  // biome-ignore lint/suspicious/noExplicitAny: messages are taken as they come
  type Message = any;
  // Without a body `init` is undefined, so `fetch` sends a GET.
  const call = async (path: string, body?: object): Promise<Message> => {
    const init = body && {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    };
    return (await fetch(`/api/v1/${path}`, init)).json();
  };
  const capture = async (): Promise<MediaStream> => {
    if (source === "tab")
      return navigator.mediaDevices.getDisplayMedia({ video: { frameRate: 30 }, audio: true });
    const file = document.querySelector("input")?.files?.[0];
    const video = document.createElement("video");
    document.body.append(video);
    Object.assign(video, { muted: true, src: file && URL.createObjectURL(file) });
    await video.play();
    return (video as HTMLVideoElement & { captureStream(): MediaStream }).captureStream();
  };
  // Comes before the seat is taken, so that a cancelled pick leaves no seat locked.
  const stream = await capture();
  const seat = await call("meeting/lock-publisher-seat", {
    streamType: "webrtc",
    sourceType: source === "tab" ? "screen" : "file",
    source: "meeting-room",
    workspaceSlug: "me",
    drmHardware: false,
  });
  const { token } = await call("auth/janus");
  const socket = new WebSocket(seat.server.wsUrl.replace(/\/janus\/.*/, "/janus"), "janus-protocol");
  await new Promise((resolve) => socket.addEventListener("open", resolve));
  const waiting = new Map<string, (answer: Message) => void>();
  socket.addEventListener("message", ({ data }) => {
    const message = JSON.parse(data);
    // An "ack" only confirms receipt and bears the same transaction as the real answer, so it must
    // not resolve the request.
    if (message.janus !== "ack") waiting.get(message.transaction)?.(message);
  });
  let number = 0;
  const ask = (message: object) => {
    const transaction = String(++number);
    socket.send(JSON.stringify({ ...message, token, transaction }));
    return new Promise<Message>((resolve) => waiting.set(transaction, resolve));
  };
  const session_id = (await ask({ janus: "create" })).data.id;
  const handle_id = (await ask({ janus: "attach", session_id, plugin: "janus.plugin.videoroom" })).data.id;
  const say = (body: object, jsep?: object) => ask({ janus: "message", session_id, handle_id, body, jsep });
  await say({ request: "join", room: Number(seat.video_room_id), pin: String(seat.pin), ptype: "publisher" });

  const connection = new RTCPeerConnection();
  for (const track of stream.getTracks()) connection.addTrack(track, stream);
  // Set before `setLocalDescription`, which starts the gathering; the null candidate at its end is
  // sent as `completed`.
  connection.onicecandidate = ({ candidate }) =>
    void ask({ janus: "trickle", session_id, handle_id, candidate: candidate ?? { completed: true } });
  // Makes the offer itself, from the tracks added above.
  await connection.setLocalDescription();
  const configure = { request: "configure", audio: true, video: true, videocodec: "h264" };
  const { jsep } = await say(configure, connection.localDescription?.toJSON());
  await connection.setRemoteDescription(jsep);
  Object.assign(window, {
    async stopBarely() {
      for (const track of stream.getTracks()) track.stop();
      connection.close();
      socket.close();
      document.querySelector("video")?.remove();
      await call("meeting/release-publisher-seat", {});
    },
  });
}
