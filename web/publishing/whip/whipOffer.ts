import type { PublisherSeat } from "../../api/meetingApi";
import { enableOpusStereo } from "../../webrtc/sdpRules";

/** Bits per second. */
export const DEFAULT_SCREENSHARE_MAX_BITRATE = 10_000_000;
const GOOGLE_MAX_KBPS = 20_000;
const START_BITRATE_SHARE = 0.6;

export interface BrowserTraits {
  isChrome: boolean;
  /** Safari's engine; every other browser names it too. */
  isWebKit: boolean;
  isMac: boolean;
  isPhoneOrTablet: boolean;
}

export function browserTraits(agent: string = navigator.userAgent): BrowserTraits {
  const isChrome = agent.includes("Chrome");
  const isPhoneOrTablet = /iPhone|iPad/.test(agent);
  return {
    isChrome,
    isWebKit: agent.includes("AppleWebKit") && !isChrome,
    isMac: agent.includes("Macintosh") && !isPhoneOrTablet,
    isPhoneOrTablet,
  };
}

export interface Ingest {
  url: string;
  streamId: string;
  serverIp: string;
  region: string;
}

/** Where the media server that the seat names takes the offer: on the page's own origin. */
export function ingestOf(seat: PublisherSeat, origin: string): Ingest {
  const { server, stream_id, whip_token } = seat;
  if (!server?.wsUrl) throw new Error("No server assigned for buffered screenshare");
  const [serverIp, region] = new URL(server.wsUrl).pathname.split("/").filter(Boolean).reverse();
  if (!serverIp) throw new Error("Could not extract server IP from wsUrl");
  if (!region) throw new Error("Could not extract region from wsUrl");
  if (!stream_id) {
    const facts = { roomId: seat.video_room_id, fields: Object.keys(seat) };
    console.error("[BufferedScreenshare] seat response carried no stream_id", facts);
    throw new Error("Publisher seat carried no stream_id — cannot start screenshare");
  }
  const streamId = String(stream_id);
  const token = whip_token ? `?whip_token=${encodeURIComponent(whip_token)}` : "";
  const path = `/mediamtx/${region}/${serverIp}/whip/${streamId}/whip`;
  return { url: `${origin}${path}${token}`, streamId, serverIp, region };
}

const profileOf = ({ sdpFmtpLine = "" }: RTCRtpCodec) =>
  /profile-level-id=([0-9a-f]{6})/i.exec(sdpFmtpLine)?.[1]?.toLowerCase();

/** Constrained baseline counts as more than baseline: encoders use more of its tools. */
function isBaseline(codec: RTCRtpCodec): boolean {
  const profile = profileOf(codec);
  if (!profile) return true;
  const constraints = Number.parseInt(profile.slice(2, 4), 16);
  return profile.startsWith("42") && (constraints & 0x40) === 0;
}

const PROFILE_ORDER = ["64", "4d"];

function profileRank(codec: RTCRtpCodec): number {
  const rank = PROFILE_ORDER.indexOf(profileOf(codec)?.slice(0, 2) ?? "");
  return rank < 0 ? PROFILE_ORDER.length : rank;
}

const isCodec = (name: string) => (codec: RTCRtpCodec) => codec.mimeType.toLowerCase().endsWith(`/${name}`);

/** H.264 alone, the best profiles first: the media server passes the video on as it comes. */
export function screenshareVideoCodecs(
  codecs: readonly RTCRtpCodec[],
  browser: BrowserTraits,
): RTCRtpCodec[] {
  const h264 = codecs.filter(isCodec("h264"));
  if (h264.length === 0) return [];
  const better = h264.filter((codec) => !isBaseline(codec));
  if (browser.isChrome && !browser.isPhoneOrTablet) better.sort((a, b) => profileRank(a) - profileRank(b));
  return [...better, ...h264.filter(isBaseline), ...codecs.filter(isCodec("rtx"))];
}

export const opusCodecs = (codecs: readonly RTCRtpCodec[]) => codecs.filter(isCodec("opus"));

/** Stereo; and on a Mac a bitrate to begin with, or Chrome's hardware encoder blurs the first seconds. */
export function prepareOffer(sdp: string, maxBitrate: number, { isChrome, isMac }: BrowserTraits): string {
  const startKbps = Math.round((START_BITRATE_SHARE * maxBitrate) / 1000);
  const hints = `;x-google-min-bitrate=1000;x-google-start-bitrate=${startKbps};x-google-max-bitrate=${GOOGLE_MAX_KBPS}`;
  const hinted =
    isChrome && isMac ? sdp.replace(/^a=fmtp:.*profile-level-id=[^\r\n]*/gim, (line) => line + hints) : sdp;
  return enableOpusStereo(hinted);
}

/** Names that only this machine's network resolves say nothing to the media server. */
export const withoutMdnsCandidates = (sdp: string) =>
  sdp.replace(/^a=candidate:.*\.local .*(?:\r?\n|$)/gm, "");
