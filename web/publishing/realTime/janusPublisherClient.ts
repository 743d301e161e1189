import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { JanusSession, type JanusSessionEvents } from "../../webrtc/janusSession";
import {
  JanusPublisher,
  type JanusPublisherEvents,
  type JoinParameters,
  type PublishOptions,
} from "./janusPublisher";

/** A gateway that is still there reports the failure itself well within this. */
const HANGUP_WAIT_MS = 10_000;

export interface PublisherClientEvents
  extends JanusPublisherEvents,
    Pick<JanusSessionEvents, "connected" | "disconnected"> {
  /** The peer connection has failed, and no hangup can arrive or came in time. */
  lost: undefined;
}

/** The session and the publisher of one publish attempt. Never reused after `disconnect`. */
export class JanusPublisherClient extends LoggedEventEmitter<PublisherClientEvents> {
  /** @public */
  readonly id = crypto.randomUUID();
  private readonly session = new JanusSession({ onReconnectRejoin() {} });
  private readonly publisher = new JanusPublisher(this.session);
  /** Whether the peer connection was ever established. It never is where the network blocks video. */
  hasConnected = false;

  constructor() {
    super("JanusPublisherClient");
    this.session.on("connected", () => this.emit("connected"));
    this.publisher.on("joined", (joined) => this.emit("joined", joined));
    this.publisher.on("published", (published) => this.emit("published", published));
    this.publisher.on("unpublished", () => this.emit("unpublished"));
    this.publisher.on("hangup", (hangup) => this.emit("hangup", hangup));
    this.publisher.on("error", (error) => this.emit("error", error));
    // Either may come first. A lost socket alone ends nothing: the media doesn't need it.
    const checkLoss = () => {
      if (this.hasFailed() && !this.session.isConnected()) this.emit("lost");
    };
    this.publisher.on("pc-state-change", (change) => {
      this.emit("pc-state-change", change);
      this.hasConnected ||= this.getPeerConnection()?.connectionState === "connected";
      checkLoss();
      // The socket of a gateway that has vanished looks open for many minutes.
      if (this.hasFailed()) setTimeout(() => this.hasFailed() && this.emit("lost"), HANGUP_WAIT_MS);
    });
    this.session.on("disconnected", () => {
      this.emit("disconnected");
      checkLoss();
    });
  }

  connect = (serverUrl: string, token: string) => this.session.connect(serverUrl, token);
  updateToken = (token: string) => this.session.updateToken(token);
  joinAsPublisher = (parameters: JoinParameters) => this.publisher.joinRoom(parameters);
  publishStream = (stream: MediaStream, options: PublishOptions) => this.publisher.publish(stream, options);
  setVideoBitrate = (bps: number) => this.publisher.setVideoBitrate(bps);
  unpublish = () => this.publisher.unpublish();
  getPeerConnection = () => this.publisher.getPeerConnection();
  /** @public */
  replaceVideoTrack = (track: MediaStreamTrack) => this.publisher.replaceVideoTrack(track);
  /** @public */
  replaceAudioTrack = (track: MediaStreamTrack) => this.publisher.replaceAudioTrack(track);
  /** @public */
  getFeedId = () => this.publisher.getFeedId();
  /** @public */
  isConnected = () => this.session.isConnected();
  /** @public */
  isPublishing = () => this.publisher.isPublishing();

  private hasFailed(): boolean {
    return this.getPeerConnection()?.connectionState === "failed";
  }

  disconnect(): void {
    this.publisher.dispose();
    this.session.disconnect();
    this.removeAllListeners();
  }
}
