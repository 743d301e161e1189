import { browserTraits } from "./whipOffer";

const BURST_INTERVAL_MS = 200;
const BURST_MS = 3_000;
const INTERVAL_MS = 1_000;

type ParameterChange = (parameters: RTCRtpSendParameters) => void;

/** Newer than the type library. */
const withKeyFrames = ({ encodings }: RTCRtpSendParameters) =>
  ({ encodingOptions: encodings.map(() => ({ keyFrame: true })) }) as RTCSetParameterOptions;

/** Shown where `supportsKeyFrameEncodingOption` returns false. */
export const KEY_FRAME_OPTION_MISSING_TEXT = "Requires Chrome 122+";

let isSupported: boolean | undefined;

/** Whether this browser can share through the buffer: viewers can only join at a key frame. */
export function supportsKeyFrameEncodingOption(): boolean {
  isSupported ??= probeKeyFrameOption();
  return isSupported;
}

function probeKeyFrameOption(): boolean {
  let connection: RTCPeerConnection | undefined;
  try {
    connection = new RTCPeerConnection();
    const { sender } = connection.addTransceiver("video");
    const parameters = sender.getParameters();
    sender.setParameters(parameters, withKeyFrames(parameters)).catch(() => {});
    return true;
  } catch {
    return false;
  } finally {
    connection?.close();
  }
}

/** WebKit has no such option, but its encoded-frame transform can ask the encoder. Frames pass unchanged. */
const TRANSFORM_SCRIPT = `
let transformer, done = 0, hasFailed = false;
onrtctransform = (event) => {
  transformer = event.transformer;
  transformer.readable.pipeTo(transformer.writable).catch(() => {});
  postMessage("kf-transform-ready");
};
onmessage = async () => {
  if (!transformer) return postMessage("kf-skip: no transformer yet");
  try {
    await transformer.generateKeyFrame();
    done += 1;
    if (done === 1 || done % 30 === 0) postMessage("kf-ok #" + done);
  } catch (error) {
    if (!hasFailed) postMessage("kf-err " + error.name + ": " + error.message);
    hasFailed = true;
  }
};`;

function attachTransformWorker(sender: RTCRtpSender): Worker | null {
  if (!browserTraits().isWebKit || !("RTCRtpScriptTransform" in globalThis)) return null;
  try {
    const url = URL.createObjectURL(new Blob([TRANSFORM_SCRIPT], { type: "text/javascript" }));
    const worker = new Worker(url);
    URL.revokeObjectURL(url);
    worker.onmessage = ({ data }) => console.info(`[WhipScreenshare] keyframe worker: ${data}`);
    sender.transform = new RTCRtpScriptTransform(worker);
    return worker;
  } catch (error) {
    console.warn("[WhipScreenshare] The key frame worker could not be attached:", error);
    return null;
  }
}

/** A sender's limits and key frames. Both are written to the same parameters, so one change follows the other. */
export class ScreenshareSender {
  /** How many key frames were asked for. */
  requested = 0;
  private readonly worker: Worker | null;
  private readonly timers: ReturnType<typeof setInterval>[] = [];
  private latest: Promise<unknown> = Promise.resolve();

  constructor(private readonly sender: RTCRtpSender) {
    this.worker = attachTransformWorker(sender);
  }

  /** The first encoding is made where the browser lists none. */
  change(change: ParameterChange): Promise<void> {
    return this.setParameters((parameters) => {
      parameters.encodings ??= [];
      if (parameters.encodings.length === 0) parameters.encodings.push({});
      change(parameters);
    });
  }

  /** Often at first, so that the first viewers see something soon; then once a second, where segments begin. */
  startKeyFrames(): void {
    const startedAt = Date.now();
    this.requestKeyFrame();
    const burst = setInterval(() => {
      this.requestKeyFrame();
      if (Date.now() - startedAt >= BURST_MS) clearInterval(burst);
    }, BURST_INTERVAL_MS);
    this.timers.push(
      burst,
      setInterval(() => this.requestKeyFrame(), INTERVAL_MS),
    );
  }

  stop(): void {
    for (const timer of this.timers) clearInterval(timer);
    this.worker?.terminate();
  }

  private requestKeyFrame(): void {
    this.requested += 1;
    this.worker?.postMessage(null);
    this.setParameters(() => {}, true).catch(() => {});
  }

  private setParameters(change: ParameterChange, isKeyFrame = false): Promise<void> {
    const run = async () => {
      const parameters = this.sender.getParameters();
      change(parameters);
      await this.sender.setParameters(parameters, isKeyFrame ? withKeyFrames(parameters) : undefined);
    };
    const result = this.latest.then(run);
    this.latest = result.catch(() => {});
    return result;
  }
}
