import { createHash, X509Certificate } from "node:crypto";
import { createSocket, type RemoteInfo } from "node:dgram";
import { once } from "node:events";
import {
  CipherContext,
  DtlsClient,
  DtlsServer,
  type DtlsSocket,
  HashAlgorithm,
  keyLength,
  NamedCurveAlgorithm,
  RtpHeader,
  SignatureAlgorithm,
  SrtcpSession,
  SrtpSession,
  saltLength,
} from "werift";
import { FrameTimes } from "./frameTimes";

/*
 * The engine's peer connection cannot touch its encoded frames. This relay stands between it and the gateway:
 * STUN passes as it is, DTLS and SRTP end here on both sides, and the last RTP packet of each frame of a file
 * gets the trailer with the frame's time. Sequence numbers and RTCP pass unchanged.
 */

/** The encoder runs in this process. */
const LOOPBACK = "127.0.0.1";
const AES_CM_SHA1_80 = 1 as const;
const TRAILER_MAGIC = Buffer.from([0x34, 0x12, 0xce, 0xfa]);
const FINGERPRINT = /(?<=^a=fingerprint:sha-256 )\S+/gm;
/** The encoder's handshake may end before the gateway's, and its first packets hold the key frame. */
const MAX_EARLY_PACKETS = 500;
const RTCP_SENDER_REPORT = 200;
const NTP_TO_UNIX_SECONDS = 2_208_988_800;

const identity = CipherContext.createSelfSignedCertificateWithKey(
  { signature: SignatureAlgorithm.ecdsa_3, hash: HashAlgorithm.sha256_4 },
  NamedCurveAlgorithm.secp256r1_23,
).then(({ certPem, keyPem, signatureHash }) => ({
  fingerprint: new X509Certificate(certPem).fingerprint256,
  dtlsOptions: {
    cert: certPem,
    key: keyPem,
    signatureHash,
    srtpProfiles: [AES_CM_SHA1_80],
    extendedMasterSecret: true,
  },
}));

export class TrailerRelay {
  readonly frameTimes = new FrameTimes();
  private readonly early: Buffer[] = [];
  /** The video's own, and that of its retransmissions. */
  private videoSsrcs: number[] = [];

  private constructor(
    private readonly encoder: Leg,
    private readonly gateway: Leg,
    private readonly fingerprint: string,
  ) {}

  static async open(): Promise<TrailerRelay> {
    const { fingerprint, dtlsOptions } = await identity;
    const [encoder, gateway] = await Promise.all([Leg.open(LOOPBACK), Leg.open()]);
    const relay = new TrailerRelay(encoder, gateway, fingerprint);
    // The gateway answers "active": it is the DTLS client, and so is this relay towards the encoder.
    const server = new DtlsServer({ ...dtlsOptions, transport: gateway.transport, certificateRequest: true });
    const client = new DtlsClient({ ...dtlsOptions, transport: encoder.transport });
    encoder.takeKeysOf(client);
    gateway.takeKeysOf(server, () => {
      for (const packet of relay.early.splice(0)) relay.forward(packet, encoder, gateway);
    });
    encoder.socket.on("message", (packet, from) => {
      if (!encoder.peer) {
        encoder.peer = from;
        client
          .connect()
          .catch((error) => console.warn("Trailer relay: no handshake with the encoder:", error));
      }
      if (encoder.isPeer(from)) relay.forward(packet, encoder, gateway);
    });
    gateway.socket.on("message", (packet, from) => {
      if (gateway.isPeer(from)) relay.forward(packet, gateway, encoder);
    });
    return relay;
  }

  /** Runs one handshake with itself: the first one takes several times as long as later ones. */
  static async warmUp(): Promise<void> {
    const { dtlsOptions } = await identity;
    const [near, far] = [
      createTransport((data) => deliver(far, data)),
      createTransport((data) => deliver(near, data)),
    ];
    new DtlsServer({ ...dtlsOptions, transport: near, certificateRequest: true });
    await new DtlsClient({ ...dtlsOptions, transport: far }).connect();
  }

  offerForGateway(sdp: string): string {
    this.encoder.fingerprint = sdp.match(FINGERPRINT)?.[0];
    this.videoSsrcs = /^a=ssrc-group:FID (\d+) (\d+)/m.exec(sdp)?.slice(1).map(Number) ?? [];
    return sdp.replace(FINGERPRINT, this.fingerprint);
  }

  answerForEncoder(sdp: string): string {
    this.gateway.fingerprint = sdp.match(FINGERPRINT)?.[0];
    return sdp.replace(FINGERPRINT, this.fingerprint).replace(/^a=(candidate:.*)\r\n/gm, (_line, text) => {
      const candidate = this.candidateForEncoder(text);
      return candidate ? `a=${candidate}\r\n` : "";
    });
  }

  /** The gateway runs on this machine, so its first IPv4 address is enough. */
  candidateForEncoder(candidate: string): string | undefined {
    const fields = candidate.split(" ");
    const [, , protocol, , address = "", port] = fields;
    if (protocol?.toLowerCase() !== "udp" || address.includes(":")) return undefined;
    this.gateway.peer ??= { address, port: Number(port) };
    if (this.gateway.peer.address !== address) return undefined;
    return fields.with(4, LOOPBACK).with(5, this.encoder.port).join(" ");
  }

  /** A candidate with the encoder's own port would let the gateway bypass the relay. */
  candidateForGateway(candidate: string): string | undefined {
    const fields = candidate.split(" ");
    if (fields[2] !== "udp" || fields[4]?.includes(":") || fields[7] !== "host") return undefined;
    return fields.with(5, this.gateway.port).join(" ");
  }

  close(): void {
    this.encoder.close();
    this.gateway.close();
  }

  /** Tells the protocols apart by their first bytes, as RFC 7983 and RFC 5761 do. */
  private forward(packet: Buffer, from: Leg, to: Leg): void {
    const [first = 0, second = 0] = packet;
    try {
      if (first < 4) to.send(packet);
      else if (first < 64) deliver(from.transport, packet);
      else if (!from.keys || !to.keys) this.keepForLater(packet, from);
      else if (second >= 192 && second <= 223) {
        const report = from.keys.rtcp.decrypt(packet);
        if (from === this.encoder) this.readSenderReport(report);
        to.send(to.keys.rtcp.encrypt(report));
      } else {
        const plain = from.keys.rtp.decrypt(packet);
        const header = RtpHeader.deSerialize(plain);
        to.send(to.keys.rtp.encrypt(this.withTrailer(header, plain.subarray(header.payloadOffset)), header));
      }
    } catch {
      // A packet that can't be decrypted counts as lost.
    }
  }

  private keepForLater(packet: Buffer, from: Leg): void {
    if (from === this.encoder && this.early.length < MAX_EARLY_PACKETS) this.early.push(packet);
  }

  private readSenderReport(report: Buffer): void {
    if (report[1] !== RTCP_SENDER_REPORT || report.readUInt32BE(4) !== this.videoSsrcs[0]) return;
    const seconds = report.readUInt32BE(8) - NTP_TO_UNIX_SECONDS + report.readUInt32BE(12) / 2 ** 32;
    this.frameTimes.noteSenderReport(report.readUInt32BE(16), seconds * 1000);
  }

  private withTrailer({ marker, padding, ssrc, timestamp }: RtpHeader, payload: Buffer): Buffer {
    const endsFrame = marker && !padding && this.videoSsrcs.includes(ssrc);
    const time = endsFrame ? this.frameTimes.fileTimeAt(timestamp) : undefined;
    if (time === undefined) return payload;
    const stamped = Buffer.concat([payload, Buffer.alloc(8), TRAILER_MAGIC]);
    stamped.writeDoubleLE(time, payload.length);
    return stamped;
  }
}

/** One socket, the one peer behind it, and the keys shared with that peer. */
class Leg {
  peer?: { address: string; port: number };
  /** Of the peer's certificate, as its session description names it. */
  fingerprint?: string;
  keys?: { rtp: SrtpSession; rtcp: SrtcpSession };
  readonly socket = createSocket({ type: "udp4", recvBufferSize: 4 * 1024 * 1024 });
  readonly transport = createTransport((data) => this.send(data));

  static async open(address?: string): Promise<Leg> {
    const leg = new Leg();
    await once(leg.socket.bind(0, address), "listening");
    return leg;
  }

  get port(): string {
    return String(this.socket.address().port);
  }

  isPeer({ address, port }: RemoteInfo): boolean {
    return this.peer?.address === address && this.peer.port === port;
  }

  send(packet: Buffer): void {
    // The callback swallows send errors: to both peers they are packet loss.
    if (this.peer && !this.transport.closed)
      this.socket.send(packet, this.peer.port, this.peer.address, () => {});
  }

  takeKeysOf(dtls: DtlsSocket, onKeys?: () => void): void {
    dtls.onConnect.once(() => {
      if (!dtls.remoteCertificate || fingerprintOf(dtls.remoteCertificate) !== this.fingerprint) {
        console.warn("Trailer relay: a peer's certificate is not the one that it announced.");
        return;
      }
      const keys = dtls.extractSessionKeys(keyLength(AES_CM_SHA1_80), saltLength(AES_CM_SHA1_80));
      const config = {
        profile: AES_CM_SHA1_80,
        keys: {
          localMasterKey: keys.localKey,
          localMasterSalt: keys.localSalt,
          remoteMasterKey: keys.remoteKey,
          remoteMasterSalt: keys.remoteSalt,
        },
      };
      this.keys = { rtp: new SrtpSession(config), rtcp: new SrtcpSession(config) };
      onKeys?.();
    });
  }

  close(): void {
    this.transport.closed = true;
    this.socket.close();
  }
}

/** What the DTLS library sends through. It sets `onData` itself. */
function createTransport(send: (data: Buffer) => void) {
  return {
    type: "udp",
    closed: false,
    address: { address: "", family: "", port: 0 },
    onData: (_data: Buffer, _from: readonly [string, number]) => {},
    send: async (data: Buffer): Promise<void> => send(data),
    close: async () => {},
  };
}

function deliver(transport: ReturnType<typeof createTransport>, data: Buffer): void {
  transport.onData(data, ["", 0]);
}

const fingerprintOf = (certificate: Buffer) =>
  createHash("sha256")
    .update(certificate)
    .digest("hex")
    .toUpperCase()
    .replace(/..(?!$)/g, "$&:");
