import { LoggedEventEmitter } from "../../lib/loggedEventEmitter";
import { JanusSession } from "../../webrtc/janusSession";
import {
  JanusPublisher,
  type JanusPublisherEvents,
  type JoinParameters,
  type PublishOptions,
} from "./janusPublisher";

export interface PublisherClientEvents extends Pick<JanusPublisherEvents, "hangup" | "error"> {
  /** The peer connection has failed and the session is gone, so no hangup can arrive. */
  lost: undefined;
}

/** The session and the publisher of one publish attempt. Never reused after `disconnect`. */
export class JanusPublisherClient extends LoggedEventEmitter<PublisherClientEvents> {
  private readonly session = new JanusSession({ onReconnectRejoin() {} });
  private readonly publisher = new JanusPublisher(this.session);

  constructor() {
    super("JanusPublisherClient");
    this.publisher.on("hangup", (hangup) => this.emit("hangup", hangup));
    this.publisher.on("error", (error) => this.emit("error", error));
    // Either may come first. A lost socket alone ends nothing: the media doesn't need it.
    const checkLoss = () => {
      const hasFailed = this.getPeerConnection()?.connectionState === "failed";
      if (hasFailed && !this.session.isConnected()) this.emit("lost");
    };
    this.publisher.on("pc-state-change", checkLoss);
    this.session.on("disconnected", checkLoss);
  }

  connect = (serverUrl: string, token: string) => this.session.connect(serverUrl, token);
  updateToken = (token: string) => this.session.updateToken(token);
  joinAsPublisher = (parameters: JoinParameters) => this.publisher.joinRoom(parameters);
  publishStream = (stream: MediaStream, options: PublishOptions) => this.publisher.publish(stream, options);
  setVideoBitrate = (bps: number) => this.publisher.setVideoBitrate(bps);
  unpublish = () => this.publisher.unpublish();
  getPeerConnection = () => this.publisher.getPeerConnection();

  disconnect(): void {
    this.removeAllListeners();
    this.publisher.dispose();
    this.session.disconnect();
  }
}
