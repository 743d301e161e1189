import type { ReactNode } from "react";
import type { SceneControls } from "../../scene3d/MirisStreamPreview";
import type { PreviewOverlayState } from "./previewRules";

/** What the playbar does with a file. Times are seconds. */
export interface PreviewTransport {
  togglePlay(): void;
  seek(time: number): void;
  stepBackward(): void;
  stepForward(): void;
  toggleLoop(): void;
  /** Wins over the duration that the player reports. */
  duration?: number;
}

/** One kind of source in the preview. Each kind has a hook that returns this while it is selected, else null. */
export interface PreviewSource {
  /** The panel's video element has frames to show. */
  hasVideo: boolean;
  /** A live stream plays by itself; a file waits for the playbar. */
  isAutoplaying: boolean;
  /** What covers the video, unless the presentation is live. */
  overlay: PreviewOverlayState;
  /** Stands in for the video and its overlays. */
  replacement?: ReactNode;
  /** The playbar is off. */
  isDisabled: boolean;
  transport?: PreviewTransport;
  /** Null until the scene can be moved. */
  sceneControls?: SceneControls | null;
}
