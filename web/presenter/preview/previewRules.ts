import { fileNameOf, type SelectedSource } from "../../stores/selectedSource";
import type { EngineReadiness } from "./engineReadiness";

export type PreviewOverlayState =
  | { kind: "none" | "off" | "buffering" }
  | { kind: "error" | "preparing"; text: string }
  /** Lets the video show through. */
  | { kind: "stalled"; text?: string };

const ENGINE_MISSING_TEXT =
  "A part of the app is missing. Restart it. If that doesn't help, ask your IT team whether a virus scanner has removed a file, or install the app again.";

const WITHOUT_PREVIEW_TEXT = "For a new preview, select another source and then this one.";

export const NO_OVERLAY: PreviewOverlayState = { kind: "none" };
export const preparing = (text: string): PreviewOverlayState => ({ kind: "preparing", text });

export interface PreviewFacts {
  isLive: boolean;
  /** A start, stop or switch is under way. */
  isLoading: boolean;
  engine: EngineReadiness;
}

/** What lies over the preview, given what its source asks for. What the presenter must know comes first. */
export function previewOverlayState(own: PreviewOverlayState, facts: PreviewFacts): PreviewOverlayState {
  if (own.kind === "error") return own;
  if (facts.isLive) return { kind: "off" };
  if (own.kind === "buffering") return own;
  if (facts.isLoading) return preparing("Loading…");
  if (facts.engine === "missing") return { kind: "error", text: ENGINE_MISSING_TEXT };
  return facts.engine === "ready" ? own : preparing("Initializing…");
}

export interface LoopbackFacts {
  connectionState: RTCPeerConnectionState;
  error: string | null;
  /** There is a frame to show. */
  hasVideo: boolean;
  isBlocked: boolean;
}

/** `enginePreview` is the engine's own account of its preview connection. */
export function loopbackOverlayState(loopback: LoopbackFacts, enginePreview?: string): PreviewOverlayState {
  const { connectionState, error, hasVideo, isBlocked } = loopback;
  if (error) return { kind: "error", text: `${error}\n${WITHOUT_PREVIEW_TEXT}` };
  // The engine reports "disconnected" also while this page's connection opens.
  const isOpening = ["new", "connecting", "connected"].includes(connectionState);
  if (!hasVideo && !isOpening && enginePreview === "disconnected") return preparing("Preview not active");
  return isBlocked || !hasVideo ? preparing("Connecting preview…") : NO_OVERLAY;
}

function idOf(source: SelectedSource): string {
  switch (source.type) {
    case "screen":
      return String(source.displayId ?? "");
    case "window":
      return String(source.windowId ?? "");
    // Two films can have one name.
    case "file":
      return source.filePath ?? source.type;
    case "dam":
      return source.damFile.assetId;
    case "premiere":
    case "miris":
    case "screenshare":
      return source.type;
  }
}

/** What the preview shows, as one text: when it changes, the preview begins anew. */
export function previewSourceKey(source: SelectedSource | null, isHdr: boolean): string {
  if (!source) return "";
  return [idOf(source), ...(isHdr ? ["hdr"] : []), ...(fileNameOf(source) ? [source.type] : [])].join("|");
}
