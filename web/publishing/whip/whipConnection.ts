import {
  type GatherWaitResult,
  waitForIceGathering,
} from "../../analytics/connection-telemetry/waitForIceGathering";
import { delay } from "../../lib/delay";
import { retry } from "../../lib/retry";
import {
  getScreenshareBitrateOverride,
  subscribeScreenshareBitrate,
  validScreenshareBitrate,
} from "../../streaming/screenshareBitrate";
import { candidateAddress, filterWhipAnswerCandidates } from "../../webrtc/iceCandidateFilter";
import { captureEnded, SOUND_BITRATE } from "../screenPicker";
import { logConnectionHealth } from "./connectionHealth";
import { createFramePump, type FramePump, SCREENSHARE_FPS } from "./framePump";
import { ScreenshareSender } from "./keyFrames";
import {
  browserTraits,
  DEFAULT_SCREENSHARE_MAX_BITRATE,
  opusCodecs,
  prepareOffer,
  screenshareVideoCodecs,
  withoutMdnsCandidates,
} from "./whipOffer";

const PUMP_INTERVAL_MS = Math.floor(1000 / SCREENSHARE_FPS);
const ICE_GATHERING_CAP_MS = 5_000;
const UNMUTE_WAIT_MS = 5_000;
const MEDIA_FLOW_WAIT_MS = 5_000;
const MEDIA_FLOW_POLL_MS = 100;
export const WHIP_POST_TIMEOUT_MS = 15_000;

export const screenshareMaxBitrate = () =>
  validScreenshareBitrate(getScreenshareBitrateOverride().buffered) ?? DEFAULT_SCREENSHARE_MAX_BITRATE;

export interface WhipConnectionOptions {
  capture: MediaStream;
  iceServers: RTCIceServer[];
  /** Takes the offer. Never logged: it holds the seat's token. */
  ingestUrl: string;
  /** The media server's own address, to tell whether an accelerator lies in between. */
  serverAddress: string;
  /** Gets the cookie for the request to the ingest URL. */
  authorize: () => Promise<void>;
  /** The network gave the connection up. */
  onFailed: () => void;
  /** Ends the connection, at whatever step it is. */
  signal: AbortSignal;
}

export interface WhipConnection {
  peer: RTCPeerConnection;
  sender: ScreenshareSender;
  gathering: GatherWaitResult;
  offersRelay: boolean;
  /** Undefined when the statistics could not be read. */
  mediaFlowing: boolean | undefined;
}

const firstLive = (tracks: MediaStreamTrack[]) => tracks.find(({ readyState }) => readyState === "live");

/** Sends a capture to the media server. Resolves once media flows, or has had its time to. */
export async function openWhipConnection(options: WhipConnectionOptions): Promise<WhipConnection> {
  const { capture, iceServers, serverAddress, signal } = options;
  const browser = browserTraits();
  const video = firstLive(capture.getVideoTracks());
  if (!video) throw captureEnded();
  const audio = firstLive(capture.getAudioTracks());
  console.info(`[WhipScreenshare] audio: ${describeAudio(capture, audio)}`);
  await waitUntilUnmuted(video, signal);
  signal.throwIfAborted();

  const peer = new RTCPeerConnection({ bundlePolicy: "max-bundle", iceServers });
  const pump = browser.isWebKit ? null : createFramePump(video, PUMP_INTERVAL_MS);
  const sender = addTracks(peer, pump, video, audio);
  const unsubscribe = subscribeScreenshareBitrate(() => {
    const maxBitrate = screenshareMaxBitrate();
    limitSender(sender, maxBitrate).then(
      () => console.info(`[WhipScreenshare] maxBitrate=${maxBitrate}`),
      warn("The bitrate could not be changed:"),
    );
  });
  logConnectionHealth(peer, sender, signal);
  signal.addEventListener("abort", () => {
    unsubscribe();
    sender.stop();
    peer.close();
    pump?.stop();
  });
  // The cookie is made while the candidates are gathered.
  const authorized = options.authorize();
  const offer = await peer.createOffer();
  signal.throwIfAborted();
  const sdp = prepareOffer(offer.sdp ?? "", screenshareMaxBitrate(), browser);
  const hints = /x-google-.*/.exec(sdp);
  if (hints) console.info(`[WhipScreenshare] ${hints[0]}`);
  await peer.setLocalDescription({ type: "offer", sdp });
  signal.throwIfAborted();
  const gathering = await waitForIceGathering(peer, { timeoutMs: ICE_GATHERING_CAP_MS });
  signal.throwIfAborted();
  await authorized;
  signal.throwIfAborted();

  const local = peer.localDescription?.sdp ?? "";
  const offersRelay = local.includes(" typ relay ");
  const hidden = (local.match(/^a=candidate:.*\.local /gm) ?? []).length;
  console.info(
    `[WhipScreenshare] ICE gather: ${gathering.end} after ${gathering.waitMs} ms, relay in offer: ${offersRelay ? "yes" : "no"}; ${hidden} mDNS candidates left out`,
  );
  const answer = await sendOffer(options, withoutMdnsCandidates(local));
  signal.throwIfAborted();
  const { sdp: answerSdp, usingGA } = filterWhipAnswerCandidates(answer, serverAddress);
  console.info(
    `[WhipScreenshare] answered over ${usingGA ? "Global Accelerator" : "direct EC2"}:`,
    answer
      .split(/\r?\n/)
      .filter((line) => line.startsWith("a=candidate:"))
      .map(candidateAddress),
  );
  await peer.setRemoteDescription({ type: "answer", sdp: answerSdp });
  signal.throwIfAborted();
  pump?.start();
  await limitSender(sender, screenshareMaxBitrate()).catch(warn("The sender parameters were refused:"));
  signal.throwIfAborted();
  sender.startKeyFrames();
  const mediaFlowing = await waitForMedia(peer, signal);
  signal.throwIfAborted();
  if (peer.connectionState === "failed") throw new Error("The media server cannot be reached");
  // After an outage the ICE state can stay "disconnected" for ever.
  peer.addEventListener("connectionstatechange", () => {
    if (peer.connectionState === "failed" && !signal.aborted) options.onFailed();
  });
  return { peer, sender, gathering, offersRelay, mediaFlowing };
}

function describeAudio(capture: MediaStream, audio: MediaStreamTrack | undefined): string {
  if (audio) return "used";
  return capture.getAudioTracks().length > 0 ? "already ended" : "none in the capture";
}

/** A capture that is muted has nothing to draw yet. */
async function waitUntilUnmuted(track: MediaStreamTrack, signal: AbortSignal): Promise<void> {
  if (!track.muted) return;
  await Promise.race([
    new Promise((resolve) => track.addEventListener("unmute", resolve, { once: true, signal })),
    delay(UNMUTE_WAIT_MS),
  ]);
}

function addTracks(
  peer: RTCPeerConnection,
  pump: FramePump | null,
  capture: MediaStreamTrack,
  audio: MediaStreamTrack | undefined,
): ScreenshareSender {
  const browser = browserTraits();
  const track = pump?.track ?? capture;
  track.contentHint = "detail";
  const { width = 0, height = 0 } = track.getSettings();
  const scaleResolutionDownBy = browser.isWebKit ? Math.max(1, width / 1920, height / 1080) : 1;
  const encoding = { scalabilityMode: "L1T1", scaleResolutionDownBy };
  const video = peer.addTransceiver(track, { direction: "sendonly", sendEncodings: [encoding] });
  prefer(video, screenshareVideoCodecs(RTCRtpSender.getCapabilities("video")?.codecs ?? [], browser));
  if (audio) {
    const sendEncodings = [{ maxBitrate: SOUND_BITRATE }];
    const sound = peer.addTransceiver(audio, { direction: "sendonly", sendEncodings });
    prefer(sound, opusCodecs(RTCRtpSender.getCapabilities("audio")?.codecs ?? []));
  }
  return new ScreenshareSender(video.sender);
}

function prefer(transceiver: RTCRtpTransceiver, codecs: RTCRtpCodec[]): void {
  if (codecs.length === 0) return;
  const profiles = codecs.flatMap((codec) => /profile-level-id=\w+/.exec(codec.sdpFmtpLine ?? "") ?? []);
  if (profiles.length > 0) console.info(`[WhipScreenshare] H.264 in this order: ${profiles.join(", ")}`);
  try {
    transceiver.setCodecPreferences(codecs);
  } catch (error) {
    warn("The codec order was refused:")(error);
  }
}

/** Text stays sharp: when the uplink is short, frames are left out before pixels are. */
const limitSender = (sender: ScreenshareSender, maxBitrate: number) =>
  sender.change((parameters) => {
    const [first] = parameters.encodings;
    if (first) Object.assign(first, { maxBitrate, maxFramerate: SCREENSHARE_FPS });
    // With the scalability mode in force.
    console.info(`[WhipScreenshare] encoding: ${JSON.stringify(first)}`);
    parameters.degradationPreference = "maintain-resolution";
  });

class OfferRefusal extends Error {
  constructor(readonly status: number) {
    super(`WHIP POST failed: ${status}`);
  }
}

/** While the service is being renewed it takes no offer, and makes no cookie, without which it refuses one afterwards. */
const AWAY: readonly number[] = [401, 403, 502, 503, 504];
const isAway = (error: unknown) =>
  error instanceof OfferRefusal ? AWAY.includes(error.status) : error instanceof TypeError;

/** Returns the SDP answer. The seat is taken by now, so a service that is away for some seconds is waited for. */
export const sendOffer = (
  { ingestUrl, authorize, signal }: Pick<WhipConnectionOptions, "ingestUrl" | "authorize" | "signal">,
  offer: string,
): Promise<string> =>
  retry(
    async (attempt) => {
      if (attempt > 0) await authorize();
      return postOffer(ingestUrl, offer, signal);
    },
    { attempts: 4, delayMs: (attempt) => (attempt + 1) * 1_000, shouldRetry: isAway, signal },
  );

async function postOffer(url: string, body: string, signal: AbortSignal): Promise<string> {
  const timeout = AbortSignal.timeout(WHIP_POST_TIMEOUT_MS);
  try {
    const response = await fetch(url, {
      method: "POST",
      headers: { "Content-Type": "application/sdp" },
      body,
      signal: AbortSignal.any([signal, timeout]),
    });
    if (!response.ok) throw new OfferRefusal(response.status);
    return await response.text();
  } catch (error) {
    if (timeout.aborted)
      throw new Error(`WHIP POST timed out after ${WHIP_POST_TIMEOUT_MS}ms`, { cause: error });
    throw error;
  }
}

async function hasSentVideo(peer: RTCPeerConnection): Promise<boolean> {
  let isSent = false;
  (await peer.getStats()).forEach((report) => {
    if (report.type === "outbound-rtp" && report.kind === "video" && report.packetsSent > 0) isSent = true;
  });
  return isSent;
}

async function waitForMedia(peer: RTCPeerConnection, signal: AbortSignal): Promise<boolean | undefined> {
  const deadline = Date.now() + MEDIA_FLOW_WAIT_MS;
  while (Date.now() < deadline && !signal.aborted) {
    if (["failed", "closed"].includes(peer.connectionState)) return false;
    try {
      if (await hasSentVideo(peer)) return true;
    } catch {
      return undefined;
    }
    await delay(MEDIA_FLOW_POLL_MS);
  }
  return false;
}

const warn = (text: string) => (error: unknown) => console.warn(`[WhipScreenshare] ${text}`, error);
