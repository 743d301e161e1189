import { drawClock, playBeeps } from "./clock";
import { watchBarely } from "./watchBarely";

/*
 * The least that a page must do to share a picture through the media server, and to watch one. Without a capture
 * the picture is a clock, and its audio a beep at each full second.
 */

const FPS = 30;
/** What the product sends, whatever the size of the capture. */
const FRAME_SIZE = { width: 1920, height: 1080 };
const BITRATE = 10_000_000;
const KEY_FRAME_MS = 1_000;
/** Viewers can start sooner while key frames are frequent. */
const FIRST_KEY_FRAME_MS = 200;
const FREQUENT_FOR_MS = 3_000;

let connection: RTCPeerConnection | undefined;
let capture: MediaStream | undefined;

/** Draws a capture into frames of a fixed size. The page is hidden behind what it captures, so a worker ticks. */
function pump(video: MediaStreamTrack): MediaStreamTrack {
  const player = Object.assign(document.createElement("video"), {
    muted: true,
    srcObject: new MediaStream([video]),
  });
  void player.play();
  const { canvas, context } = clockIn(document.createElement("canvas"), FRAME_SIZE);
  const [track] = canvas.captureStream(0).getVideoTracks() as CanvasCaptureMediaStreamTrack[];
  if (!track) throw new Error("No video track");
  // One tick at a time: on a slow machine they would pile up.
  const ticks = `let isDue = false, isDone = true;
    const send = () => { if (isDue && isDone) { isDue = isDone = false; postMessage(null); } };
    onmessage = () => { isDone = true; send(); };
    setInterval(() => { isDue = true; send(); }, ${1000 / FPS});`;
  const worker = new Worker(URL.createObjectURL(new Blob([ticks])));
  worker.onmessage = () => {
    if (player.readyState >= 2) {
      context.drawImage(player, 0, 0, canvas.width, canvas.height);
      track.requestFrame();
    }
    worker.postMessage(null);
  };
  return track;
}

/** Captures what the browser picks, for the next shares. */
async function pick(): Promise<void> {
  const audio = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
  const picked = await navigator.mediaDevices.getDisplayMedia({ video: true, audio });
  capture = new MediaStream([...picked.getVideoTracks().map(pump), ...picked.getAudioTracks()]);
}

/** Fills the page with the clock, to be captured, and plays its beeps. */
function showClock(title: string): void {
  document.title = title;
  document.body.style.overflow = "hidden";
  const canvas = document.body.appendChild(document.createElement("canvas"));
  const { context } = clockIn(canvas, { width: innerWidth, height: innerHeight });
  const draw = () => {
    drawClock(context);
    requestAnimationFrame(draw);
  };
  draw();
  void playBeeps(new AudioContext().destination);
}

function clockIn(canvas: HTMLCanvasElement, size: { width: number; height: number }) {
  const context = Object.assign(canvas, size).getContext("2d");
  if (!context) throw new Error("No canvas");
  return { canvas, context };
}

function drawnClock(size: { width: number; height: number }, hasAudio: boolean): MediaStream {
  const { canvas, context } = clockIn(document.createElement("canvas"), size);
  setInterval(() => drawClock(context), 1000 / FPS);
  const stream = canvas.captureStream(FPS);
  if (hasAudio) {
    const output = new AudioContext().createMediaStreamDestination();
    void playBeeps(output);
    for (const track of output.stream.getAudioTracks()) stream.addTrack(track);
  }
  return stream;
}

/** Resolves once media flow. */
async function share(whipUrl: string, { hasAudio = true, width = 1280, height = 720 } = {}): Promise<void> {
  const stream = capture ?? drawnClock({ width, height }, hasAudio);
  const [[video], [audio]] = [stream.getVideoTracks(), stream.getAudioTracks()];
  if (!video) throw new Error("No video track");

  const peer = new RTCPeerConnection({ bundlePolicy: "max-bundle" });
  connection = peer;
  const { sender } = addTrack(peer, video, /h264|rtx/i);
  if (audio) addTrack(peer, audio, /opus/i);
  await peer.setLocalDescription();
  await new Promise<void>((resolve) => {
    if (peer.iceGatheringState === "complete") resolve();
    peer.addEventListener("icegatheringstatechange", () => {
      if (peer.iceGatheringState === "complete") resolve();
    });
  });
  const response = await fetch(whipUrl, {
    method: "POST",
    headers: { "content-type": "application/sdp" },
    body: peer.localDescription?.sdp,
  });
  if (!response.ok) throw new Error(`The offer was refused: ${response.status}`);
  await peer.setRemoteDescription({ type: "answer", sdp: await response.text() });

  const requestKeyFrame = () => {
    const parameters = sender.getParameters();
    Object.assign(parameters.encodings[0] ?? {}, { maxBitrate: BITRATE, maxFramerate: FPS });
    parameters.degradationPreference = "maintain-resolution";
    // The second argument is not in the type library yet.
    const set = sender.setParameters.bind(sender) as (...values: object[]) => Promise<void>;
    void set(parameters, { encodingOptions: [{ keyFrame: true }] }).catch(() => {});
  };
  requestKeyFrame();
  const burst = setInterval(requestKeyFrame, FIRST_KEY_FRAME_MS);
  setTimeout(() => clearInterval(burst), FREQUENT_FOR_MS);
  const steady = setInterval(requestKeyFrame, KEY_FRAME_MS);
  peer.addEventListener("connectionstatechange", () => {
    if (peer.connectionState === "closed") clearInterval(steady);
  });
  await mediaFlow(sender);
}

function addTrack(peer: RTCPeerConnection, track: MediaStreamTrack, codec: RegExp) {
  const transceiver = peer.addTransceiver(track, { direction: "sendonly" });
  const codecs = RTCRtpSender.getCapabilities(track.kind)?.codecs ?? [];
  transceiver.setCodecPreferences(codecs.filter(({ mimeType }) => codec.test(mimeType)));
  return transceiver;
}

async function mediaFlow(sender: RTCRtpSender): Promise<void> {
  for (;;) {
    const stats = [...(await sender.getStats()).values()];
    if (stats.some(({ type, packetsSent }) => type === "outbound-rtp" && packetsSent > 0)) return;
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

const bareShare = { pick, showClock, share, watch: watchBarely, stop: () => connection?.close() };
Object.assign(window, { bareShare });

export type BareShare = typeof bareShare;
