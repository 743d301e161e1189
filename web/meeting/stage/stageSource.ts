import type { ReactNode, RefObject } from "react";
import type { DAMClient } from "../../playback/sync/damClient";
import type { StreamEntry } from "../../realtime/events/streams";
import type { StageNoticeKind } from "../../stores/meetingRoomState";
import type { JanusViewerClient } from "../live/janusViewerClient";
import type { WatchedPicture } from "./watchSession";

export type RoomClient = JanusViewerClient | DAMClient;

/** What the stage gives each kind of source. */
export interface StageSourceInput<Client> {
  meetingId: string;
  videoRef: RefObject<HTMLVideoElement | null>;
  /** Null between two attempts to connect. */
  client: Client | null;
  stream: StreamEntry;
  isMuted: boolean;
  showOverlay: boolean;
}

/** The picture is there, but doesn't advance. */
export interface Buffering {
  isSeeking?: boolean;
  /** The place that was sought isn't uploaded yet. */
  isIngesting?: boolean;
  /** The viewer's connection can't keep up with the file. */
  isTooSlow?: boolean;
  /** A shorter wait shows no cover. */
  delayMs?: number;
}

/** Freezes the live picture of a real-time file, until the presenter's player has paused too. */
export interface PausedFrameControls {
  /** Shows the picture of the recent press. Returns false when there is none. */
  freezeAtPausePress(): boolean;
  /** Shows the given picture, or else the present frame. */
  enterPausedOverlay(picture?: HTMLCanvasElement | null): void;
  /** Shows the picture of the recent press, or else the next frame, and calls back with its RTP timestamp. */
  enterPausedOverlayAtNextFrame(onShown?: (rtp: number | null) => void): void;
  /** For a step while playing. Shows the picture of the recent press unless another is given. */
  freezeForStep(picture?: HTMLCanvasElement | null): void;
  exitPausedOverlay(): void;
}

/** One kind of presentation, as the stage sees it. The stage adds the covers, the marks and the reports. */
export interface StageSource {
  /** Holds the element of `videoRef`. Null until there is something to play. */
  view: ReactNode;
  /** False for a view that draws the picture itself, over the whole stage, and can't be drawn on. */
  hasVideo?: boolean;
  /** Stands in place of the view, for a reason that waiting won't change. */
  notice?: ReactNode;
  /** Changes when the element gets another source. */
  sourceKey: string | null;
  hasPicture: boolean;
  /** This viewer may not see it, or not here. A notice says what would help. */
  blockedBy?: StageNoticeKind;
  /** The view or the notice says why; no cover goes over it. */
  hasFailed: boolean;
  buffering: Buffering | null;
  /** The room plays, but the browser waits for the viewer's tap. */
  needsGesture?: boolean;
  /** For a source that reconnects often and quickly. */
  coverDelayMs?: number;
  /** The room has paused it. */
  isPaused: boolean;
  /** It would stay here without a connection, and the page has had none for long. */
  isPerhapsOver?: boolean;
  watched: WatchedPicture | null;
  /** When the element's own time and duration aren't those of the file. */
  playhead?: { getCurrentTime(): number; getDuration(): number };
  /** Only for the live picture of a file. */
  pausedFrame?: PausedFrameControls;
  /** What is drawn on it goes to the presenter's review tool; the picture of a protected one must not. */
  annotatedFile?: { assetId: string | undefined; isProtected: boolean };
}
