import type { WebrtcAttemptTelemetry } from "../../analytics/connectionTelemetry";
import { MixpanelEvent } from "../../analytics/events";
import { mixpanelService } from "../../analytics/service";
import { attachIceTelemetry } from "../../webrtc/attachIceTelemetry";
import {
  filterGaSdpCandidates,
  gaFilterCandidate,
  type IceFilterConfig,
} from "../../webrtc/iceCandidateFilter";
import { classifyJanusError } from "../../webrtc/janusHandle";
import type { TrickledCandidate } from "../../webrtc/janusMessages";
import type { JanusSession } from "../../webrtc/janusSession";
import { enableOpusStereo, h264ReceiverFmtps, rewriteH264Profiles } from "../../webrtc/sdpRules";
import { whenDescribed } from "../../webrtc/whenDescribed";
import { type PeerConnectionWatch, watchPeerConnection } from "./watchPeerConnection";

interface ReceivingConnectionOwner extends PeerConnectionWatch {
  /**
   * Comes before the answer is sent: a first frame that nobody shows yet is lost, and the next ones wait in the buffer.
   */
  onTrack(event: RTCTrackEvent): void;
}

function trackInboundCandidate(roomId: string, candidate: TrickledCandidate): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomAddICECandidate, {
    roomId,
    direction: "inbound",
    candidate,
  });
}

function trackInboundCandidateError(roomId: string, error: unknown): void {
  mixpanelService.track(MixpanelEvent.MeetingRoomWebRTCError, {
    roomId,
    error: (error instanceof Error && error.message) || "Failed to add ICE candidate",
    errorType: "ice",
    fatal: false,
  });
}

/** One feed's way from the gateway to this page. */
export class ReceivingConnection {
  readonly connection: RTCPeerConnection;
  readonly telemetry: WebrtcAttemptTelemetry;
  /** Unset until the gateway has given one. */
  subscriberHandleId?: number;
  iceFilter?: IceFilterConfig;
  /** The gateway says that media flows. */
  isMediaUp = false;
  private readonly end = new AbortController();

  constructor(
    readonly feedId: number,
    session: JanusSession,
    private readonly roomId: string,
    owner: ReceivingConnectionOwner,
  ) {
    const { signal } = this;
    const iceServers = session.getIceServers();
    this.connection = new RTCPeerConnection({
      iceServers,
      iceTransportPolicy: "all",
      bundlePolicy: "max-bundle",
      rtcpMuxPolicy: "require",
    });
    this.telemetry = attachIceTelemetry(this.connection, {
      role: "subscriber",
      roomId,
      serverUrl: session.getServerUrl(),
      iceServers,
    });
    watchPeerConnection(this.connection, owner, signal);
    this.connection.addEventListener("track", (event) => owner.onTrack(event), { signal });
    this.connection.addEventListener(
      "icecandidate",
      ({ candidate }) =>
        session.send({
          janus: "trickle",
          session_id: session.getSessionId() ?? undefined,
          handle_id: this.subscriberHandleId,
          candidate: candidate ?? { completed: true },
        }),
      { signal },
    );
  }

  /** Aborted when the connection is closed. */
  get signal(): AbortSignal {
    return this.end.signal;
  }

  async answer(
    offer: string,
    send: (description: RTCSessionDescription | null) => Promise<unknown>,
  ): Promise<void> {
    const { connection, signal, telemetry } = this;
    if (signal.aborted) {
      console.warn("Peer connection was closed before handling offer");
      return;
    }
    telemetry.markOffer();
    await connection.setRemoteDescription({ type: "offer", sdp: this.offerForThisBrowser(offer) });
    if (signal.aborted) {
      console.warn("Peer connection was closed after setting remote description");
      return;
    }
    const answer = await connection.createAnswer();
    await connection.setLocalDescription({ type: "answer", sdp: enableOpusStereo(answer.sdp ?? "") });
    try {
      await send(connection.localDescription);
    } catch (error) {
      void telemetry.fail(classifyJanusError(error));
      throw error;
    }
  }

  private offerForThisBrowser(offer: string): string {
    const reachable = this.iceFilter ? filterGaSdpCandidates(offer, this.iceFilter).sdp : offer;
    const sdp = rewriteH264Profiles(reachable, h264ReceiverFmtps());
    if (sdp !== reachable) console.info("[JanusSubscriber] Relabelled the H.264 profile for this browser");
    return sdp;
  }

  async addCandidate(candidate: TrickledCandidate): Promise<void> {
    const line = candidate.candidate;
    if (line && this.iceFilter && gaFilterCandidate(line, this.iceFilter).dropped) return;
    await whenDescribed(this.connection);
    if (this.signal.aborted) return;
    try {
      await this.connection.addIceCandidate(candidate.completed ? undefined : candidate);
      trackInboundCandidate(this.roomId, candidate);
    } catch (error) {
      console.error("[JanusSubscriber] ❌ Failed to add remote ICE candidate:", error);
      trackInboundCandidateError(this.roomId, error);
    }
  }

  close(): void {
    this.end.abort();
    this.telemetry.dispose();
    this.connection.close();
  }
}
