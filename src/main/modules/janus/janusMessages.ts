export interface SessionDescription {
  type: string;
  sdp: string;
}

/** A candidate line, or the marker `completed` after the last one. */
export interface GatewayCandidate {
  candidate?: string;
  sdpMid?: string;
  sdpMLineIndex?: number;
  completed?: boolean;
}

/** What the gateway's video rooms report; every field belongs to some of their responses only. */
export interface VideoRoomData {
  videoroom?: string;
  room?: number;
  id?: number;
  private_id?: number;
  configured?: string;
  unpublished?: unknown;
  error?: string;
  error_code?: number;
}

/** Anything the gateway sends; `janus` tells the kinds apart. */
export interface GatewayMessage {
  janus: string;
  transaction?: string;
  session_id?: number;
  /** The handle that an event is about. */
  sender?: number;
  data?: { id?: number };
  error?: { code?: number; reason?: string };
  plugindata?: { plugin?: string; data?: VideoRoomData };
  jsep?: SessionDescription;
  candidate?: GatewayCandidate | null;
  type?: string;
  receiving?: boolean;
  uplink?: boolean;
}

export interface PluginEvent {
  handleId: number;
  plugin: string | undefined;
  data: VideoRoomData;
  jsep: SessionDescription | undefined;
}

export interface JanusClientEvents {
  connected: [];
  /** The socket closed, whatever the cause. */
  disconnected: [];
  error: [error: Error];
  /** A new socket. Where it has a new session, what was attached before is gone. */
  reconnected: [];
  reconnectFailed: [];
  serverUnavailable: [closed: { code: number }];
  webrtcup: [message: GatewayMessage];
  media: [message: GatewayMessage];
  slowlink: [message: GatewayMessage];
  hangup: [message: GatewayMessage];
  pluginEvent: [event: PluginEvent];
  jsep: [answer: { handleId: number; jsep: SessionDescription }];
  remoteCandidate: [trickled: { handleId: number; candidate: GatewayCandidate }];

  // Nothing listens to the rest: the owner reads "pluginEvent". @public
  detached: [message: GatewayMessage];
  joined: [joined: { handleId: number; roomId: number | undefined; publisherId: number | undefined }];
  configured: [handle: { handleId: number }];
  unpublished: [handle: { handleId: number }];
  roomDestroyed: [destroyed: { handleId: number; roomId: number | undefined }];
  remoteCandidatesComplete: [handle: { handleId: number }];
}
