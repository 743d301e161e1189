import type { BlockedProcessState, IceServer, SelectWindowResult } from "../../../shared/desktopApi";
import type { PublishCandidateError } from "../../../shared/publishTelemetry";
import type { StreamingStatus } from "../../../shared/streamingStatus";

export interface EngineCandidate {
  candidate: string;
  sdpMid: string;
  sdpMLineIndex: number;
  /** The operating system's interface on which it was gathered. */
  networkName?: string;
}

export interface EngineWindow {
  windowId: number;
  name: string;
  pid?: number;
  bundlePath?: string;
  exePath?: string;
}

export interface NativeAddonInitConfig {
  logLevel: string;
  streaming: { roomId: string };
  video: { codec: string; width: number; height: number; fps: number; bitrate: number };
  audio: { enabled: boolean };
}

/**
 * The capture-and-encode engine. Calls are synchronous unless they return a promise, and success is exactly
 * true. Every method may be missing in an older engine; playback calls throw without a source.
 */
export type NativeEngine = Partial<{
  initialize(config: NativeAddonInitConfig): boolean;
  startStreaming(): boolean;
  stopStreaming(): boolean;
  getStreamingStatus(): boolean;
  getStatus(): StreamingStatus;
  onStatusChange(listener: (status: StreamingStatus) => void): void;
  checkBlockedProcesses(): BlockedProcessState;
  onBlockedProcessesChanged(listener: (state: unknown) => void): void;

  selectScreenSource(displayId: number): boolean;
  selectFileSource(path: string): boolean;
  selectPremiereSource(): boolean;
  clearSource(): boolean;
  selectWindowSource(windowId: number): boolean | SelectWindowResult;
  checkPremiereSource(): boolean;
  /** Older engines only. */
  checkPremiereTransmitter(): boolean;

  pausePlayback(): boolean;
  resumePlayback(): boolean;
  seekTo(seconds: number): boolean;
  setLoop(on: boolean): boolean;
  stepForward(): boolean;
  stepBackward(): boolean;

  setVideoFPS(fps: number): boolean;
  setVideoBitrate(bitsPerSecond: number): boolean;
  setVideoResolution(width: number, height: number): boolean;
  setAudioEnabled(on: boolean): boolean;
  setPreviewEnabled(on: boolean): boolean;
  setWatermark(text: string): unknown;
  getWatermark(): { content?: string; positionX?: number; positionY?: number };
  setHdrEnabled(on: boolean): unknown;

  setIceServers(servers: IceServer[]): void;
  createOffer(): Promise<string>;
  setRemoteAnswer(sdp: string): Promise<unknown>;
  /** Without arguments after the last one. */
  addIceCandidate(candidate?: string, sdpMid?: string, sdpMLineIndex?: number): Promise<unknown>;
  closePeerConnection(): Promise<unknown>;
  /** JSON of the statistics list; empty without a connection. */
  getPublisherStatsReport(): Promise<string> | string;
  setOnIceCandidate(listener: (candidate: EngineCandidate) => void): void;
  setOnIceGatheringComplete(listener: () => void): void;
  setOnConnectionStateChange(listener: (state: string) => void): void;
  setOnIceConnectionStateChange(listener: (state: string) => void): void;
  setOnIceGatheringStateChange(listener: (state: string) => void): void;
  setOnIceCandidateError(listener: (error: PublishCandidateError) => void): void;

  /** The reply is JSON with `answerSdp` and `connectionId`. */
  handleLocalOffer(sdp: string, clientId: string, done: (error: unknown, reply?: string) => void): void;
  handleLocalIceCandidate(candidate: string, sdpMid: string, sdpMLineIndex: number, id: string): unknown;
  disconnectLocalClient(id: string): unknown;
  onLocalIceCandidate(listener: (clientId: string, candidateJson: string) => void): void;

  listWindows(): EngineWindow[];
  getAppIconPng(path: string, sizePx: number): string;
}>;
