import type { BlockedProcessState, IceServer, SelectWindowResult } from "../../../shared/desktopApi";
import type { StreamingStatus } from "../../../shared/streamingStatus";

/** What the engine's `initialize` gets when the shell loads it. */
export interface NativeAddonInitConfig {
  logLevel: string;
  streaming: { roomId: string };
  video: { codec: string; width: number; height: number; fps: number; bitrate: number };
  audio: { enabled: boolean };
}

export interface EngineIceCandidate {
  candidate: string;
  sdpMid: string | null;
  sdpMLineIndex: number | null;
  networkName?: string;
}

export interface EngineIceCandidateError {
  address?: string;
  port?: number;
  url?: string;
  errorCode?: number;
  errorText?: string;
}

export interface EngineWindow {
  windowId: number;
  name: string;
  pid?: number;
  bundlePath?: string;
  exePath?: string;
}

export interface EngineWatermark {
  content: string;
  positionX: number;
  positionY: number;
}

/**
 * Every call of the capture-and-encode engine. Calls answer at once unless they answer a promise, and only
 * exactly true is a success. Playback calls without a source throw "No active video source". A callback is
 * set once per process.
 */
export interface NativeEngineCalls {
  initialize(config: NativeAddonInitConfig): boolean;
  /** The argument is that of an earlier form of the call. */
  startStreaming(config?: unknown): boolean;
  stopStreaming(): boolean;
  getStreamingStatus(): boolean;
  getStatus(): StreamingStatus;
  onStatusChange(callback: (status: StreamingStatus) => void): void;
  checkBlockedProcesses(): BlockedProcessState;
  onBlockedProcessesChanged(callback: (state: BlockedProcessState) => void): void;

  selectScreenSource(displayId: number): boolean;
  selectWindowSource(windowId: number): boolean | SelectWindowResult;
  selectFileSource(filePath: string): boolean;
  selectPremiereSource(): boolean;
  checkPremiereSource(): boolean;
  clearSource(): boolean;

  pausePlayback(): boolean;
  resumePlayback(): boolean;
  seekTo(seconds: number): boolean;
  setLoop(loop: boolean): boolean;
  stepForward(): boolean;
  stepBackward(): boolean;

  setVideoFPS(fps: number): boolean;
  /** Bits per second. */
  setVideoBitrate(bitrate: number): boolean;
  setVideoResolution(width: number, height: number): boolean;
  setAudioEnabled(enabled: boolean): boolean;
  setPreviewEnabled(enabled: boolean): boolean;
  setWatermark(content: string): unknown;
  /** Earlier engines answer the text alone. */
  getWatermark(): EngineWatermark | string;
  /** Counts from the next start of a capture. */
  setHdrEnabled(enabled: boolean): unknown;

  /** Counts from the next offer. */
  setIceServers(servers: IceServer[]): unknown;
  createOffer(): Promise<string>;
  setRemoteAnswer(sdp: string): Promise<unknown>;
  /** Without values: the gateway has no further candidate. */
  addIceCandidate(
    candidate?: string,
    sdpMid?: string | null,
    sdpMLineIndex?: number | null,
  ): Promise<unknown>;
  closePeerConnection(): Promise<unknown>;
  /** JSON of the statistics list; empty text when there is no connection. */
  getPublisherStatsReport(): Promise<string>;
  setOnIceCandidate(callback: (candidate: EngineIceCandidate) => void): void;
  setOnIceGatheringComplete(callback: () => void): void;
  setOnConnectionStateChange(callback: (state: string) => void): void;
  setOnIceConnectionStateChange(callback: (state: string) => void): void;
  setOnIceGatheringStateChange(callback: (state: string) => void): void;
  setOnIceCandidateError(callback: (error: EngineIceCandidateError) => void): void;

  /** The reply is JSON text with `answerSdp` and `connectionId`, or the bare answer of earlier engines. */
  handleLocalOffer(
    sdp: string,
    clientId: string,
    callback: (error: Error | string | null | undefined, reply?: string) => void,
  ): void;
  handleLocalIceCandidate(
    candidate: string,
    sdpMid: string | null,
    sdpMLineIndex: number | null,
    connectionOrClientId: string,
  ): void;
  disconnectLocalClient(connectionOrClientId: string): void;
  onLocalIceCandidate(callback: (clientId: string, candidateJson: string) => void): void;

  listWindows(): EngineWindow[];
  /** PNG data URL; empty text when the program has no icon. */
  getAppIconPng(programPath: string, sizePx: number): string;
}

/** Engines of earlier versions lack some calls, so callers test for each. */
export type NativeEngine = Partial<NativeEngineCalls>;
