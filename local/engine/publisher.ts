/*
 * Sends the engine's picture and sound to the gateway over WebRTC, with a relay in between that
 * rewrites the descriptions and candidates of both sides. `createOffer` sets up connection, relay
 * and output, and `setRemoteAnswer` must follow it. The answer is kept, because a later bitrate
 * change applies it again without asking the gateway. Whatever finishes late compares its
 * connection with the current one and gives up if that was replaced.
 */
import type { EngineCandidate } from "../../src/main/modules/native/nativeEngine";
import type { IceServer } from "../../src/shared/desktopApi";
import { withVideoBitrate } from "./answerBitrate";
import type { MediaOutput } from "./mediaFeed";
import type { OutboundVideo } from "./publisherStats";
import type { TrailerRelay } from "./trailerRelay";
import { openPeerConnection, type PeerConnection, RTCRtpSender } from "./wrtc";

export interface PublisherListener {
  candidate(candidate: EngineCandidate): void;
  gatheringComplete(): void;
  connectionState(state: string): void;
  iceConnectionState(state: string): void;
  iceGatheringState(state: string): void;
}

const START_SHARE = 0.7;

/** The relay's library is large: it is evaluated on first use, not with the engine. */
const loadRelay = async () => (await import("./trailerRelay")).TrailerRelay;

/** Takes the cost of loading the relay off the first start. */
export async function warmUpPublisher(): Promise<void> {
  await (await loadRelay()).warmUp();
}

/** The peer connection to the gateway. Every offer makes a new one. */
export class Publisher {
  /**
   * Read when an offer is made, so a change has no effect on an open connection.
   */
  iceServers: IceServer[] = [];
  /**
   * Set once the relay is open and cleared by `close`; it must be read anew after each offer.
   */
  output: MediaOutput | undefined;
  private connection: PeerConnection | undefined;
  private relay: TrailerRelay | undefined;
  /**
   * Already rewritten by the relay, without the bitrate, which `applyAnswer` adds each time.
   */
  private answer: { sdp: string; startBitrate: number } | undefined;
  /** Two descriptions applied at once would break the negotiation. */
  private negotiation: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly listener: PublisherListener,
    private bitrate: number,
  ) {}

  async createOffer(): Promise<string> {
    this.close();
    try {
      const { connection, output, videoSender } = openPeerConnection(this.iceServers);
      // Stored before the first wait, so that a `close` or a newer offer in the meantime can be
      // noticed below.
      this.connection = connection;
      const relay = await (await loadRelay()).open();
      // `close` could not reach this relay, as it was not stored yet. It has to be closed here or
      // its sockets would stay open.
      if (connection !== this.connection) {
        relay.close();
        throw new Error("the connection was closed");
      }
      this.relay = relay;
      // Pictures pass through the relay's `frameTimes` together with their file time, which the
      // relay later needs for the trailer. Sound goes straight to the connection.
      this.output = {
        audio: output.audio,
        video: {
          onFrame: (picture) =>
            relay.frameTimes.capture(picture.fileTime, () => output.video.onFrame(picture)),
        },
      };
      // The handlers must be in place before `setLocalDescription`, which starts the gathering of
      // candidates.
      this.report(connection);
      const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? [];
      const isVp9 = (codec: RTCRtpCodec) =>
        codec.mimeType === "video/VP9" && /profile-id=0/.test(codec.sdpFmtpLine ?? "");
      // VP9 profile 0 moves to the front. The other codecs are appended in their old order, since
      // a codec left out here would not be offered at all.
      connection
        .getTransceivers()
        .find(({ sender }) => sender === videoSender)
        ?.setCodecPreferences([...codecs.filter(isVp9), ...codecs.filter((codec) => !isVp9(codec))]);
      const offer = await connection.createOffer();
      await connection.setLocalDescription(offer);
      // The connection keeps its own description; only the gateway gets the one with the relay's
      // fingerprint.
      return relay.offerForGateway(offer.sdp ?? "");
    } catch (cause) {
      throw new Error(`failed to create offer: ${cause instanceof Error ? cause.message : cause}`, { cause });
    }
  }

  async setRemoteAnswer(sdp: string): Promise<void> {
    const { connection, relay } = this;
    if (!connection || !relay) throw new Error("No peer connection waits for an answer");
    // The start bitrate is fixed here: a bitrate of 10,000 gives 7,000, and later calls of
    // `setBitrate` leave it alone.
    this.answer = { sdp: relay.answerForEncoder(sdp), startBitrate: this.bitrate * START_SHARE };
    await this.negotiate(() => this.applyAnswer(connection));
  }

  /**
   * Before the answer arrives this only stores the number, which `applyAnswer` then uses.
   * Afterwards it renegotiates locally, and a failure is logged, not thrown.
   */
  setBitrate(bitrate: number): void {
    if (this.bitrate === bitrate) return;
    this.bitrate = bitrate;
    const { connection } = this;
    if (!connection || !this.answer) return;
    this.negotiate(async () => {
      // The work may have waited in the queue while the connection was closed or replaced.
      if (connection !== this.connection) return;
      // An answer can only be applied to a pending offer, so a new one is set first.
      await connection.setLocalDescription(await connection.createOffer());
      await this.applyAnswer(connection);
    }).catch((error) => console.warn("The bitrate did not change:", error));
  }

  /**
   * An empty candidate, and one that the relay turns down, such as TCP or IPv6, is dropped without
   * an error.
   */
  async addIceCandidate(given?: string, sdpMid?: string | null, sdpMLineIndex?: number | null) {
    const candidate = given && this.relay?.candidateForEncoder(given);
    if (!candidate) return;
    const line = { candidate, sdpMid: sdpMid ?? null, sdpMLineIndex: sdpMLineIndex ?? null };
    await this.connection?.addIceCandidate(line);
  }

  async statistics(): Promise<Array<Record<string, unknown>>> {
    const report = await this.connection?.getStats();
    return report ? [...(report as unknown as Map<string, Record<string, unknown>>).values()] : [];
  }

  async outboundVideo(): Promise<OutboundVideo | undefined> {
    const entry = (await this.statistics()).find(
      (one) => one.type === "outbound-rtp" && one.kind === "video",
    );
    return entry as unknown as OutboundVideo | undefined;
  }

  close(): void {
    // The fields are cleared before the connection closes, so that its last events no longer count
    // as current. Calling this twice does no harm.
    const { connection } = this;
    this.connection = undefined;
    this.output = undefined;
    this.answer = undefined;
    connection?.close();
    this.relay?.close();
    this.relay = undefined;
  }

  private async applyAnswer(connection: PeerConnection): Promise<void> {
    if (!this.answer) return;
    // Reads the bitrate when its turn comes, so queued changes all apply the latest value.
    const sdp = withVideoBitrate(this.answer.sdp, this.bitrate, this.answer.startBitrate);
    await connection.setRemoteDescription({ type: "answer", sdp });
  }

  /**
   * Runs the work after all earlier work. The queue keeps a promise that swallows the failure, so
   * that one failed step doesn't block the next; the caller gets the one that rejects.
   */
  private negotiate(work: () => Promise<void>): Promise<void> {
    const done = this.negotiation.then(work);
    this.negotiation = done.catch(() => {});
    return done;
  }

  private report(connection: PeerConnection): void {
    const ifCurrent = (tell: () => void) => () => {
      if (connection === this.connection) tell();
    };
    connection.onicecandidate = ({ candidate }) =>
      ifCurrent(() => {
        // An empty candidate marks the end of gathering, which `gatheringComplete` reports
        // instead. The relay lets only IPv4 host candidates over UDP through.
        const line = candidate?.candidate && this.relay?.candidateForGateway(candidate.candidate);
        if (!line) return;
        const { sdpMid, sdpMLineIndex } = candidate;
        this.listener.candidate({
          candidate: line,
          sdpMid: sdpMid ?? "",
          sdpMLineIndex: sdpMLineIndex ?? 0,
        });
      })();
    connection.onconnectionstatechange = ifCurrent(() =>
      this.listener.connectionState(connection.connectionState),
    );
    connection.oniceconnectionstatechange = ifCurrent(() =>
      this.listener.iceConnectionState(connection.iceConnectionState),
    );
    connection.onicegatheringstatechange = ifCurrent(() => {
      this.listener.iceGatheringState(connection.iceGatheringState);
      if (connection.iceGatheringState === "complete") this.listener.gatheringComplete();
    });
  }
}
