import type { SelectedSource } from "../../streaming/store/selectedSource";

export type PreviewOverlayState = { kind: "none" | "off" } | { kind: "error" | "preparing"; text: string };

export interface PreviewFacts {
  hasSource: boolean;
  isLive: boolean;
  /** A start, stop or switch is under way. */
  isLoading: boolean;
  isEngineReady: boolean;
  isSourceSelected: boolean;
  /** The engine's own account of its preview connection. */
  enginePreview?: string;
  loopback: {
    connection: RTCPeerConnectionState;
    error: string | null;
    hasVideo: boolean;
    isBlocked: boolean;
  };
}

const NOTHING: PreviewOverlayState = { kind: "none" };
const preparing = (text: string): PreviewOverlayState => ({ kind: "preparing", text });

/** What lies over the preview. The first rule that applies wins: what the presenter must know comes first. */
export function previewOverlayState(facts: PreviewFacts): PreviewOverlayState {
  const { loopback, enginePreview } = facts;
  if (!facts.hasSource) return NOTHING;
  if (loopback.error) return { kind: "error", text: loopback.error };
  if (!loopback.hasVideo && loopback.connection === "failed") {
    return { kind: "error", text: "Connection failed" };
  }
  if (facts.isLive) return { kind: "off" };
  if (facts.isLoading) return preparing("Loading…");
  if (!facts.isEngineReady) return preparing("Initializing…");
  if (!facts.isSourceSelected) return preparing("Select a video source");
  if (!loopback.hasVideo && enginePreview === "disconnected") return preparing("Preview not active");
  const isConnecting = enginePreview === "connecting" || loopback.connection === "connecting";
  if (loopback.isBlocked || (!loopback.hasVideo && isConnecting)) return preparing("Connecting preview…");
  return NOTHING;
}

const baseName = (path: string) => path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1);

function nameOf({ type, displayId, windowId, filePath, damFile }: SelectedSource): string {
  switch (type) {
    case "screen":
      return String(displayId ?? "");
    case "window":
      return String(windowId ?? "");
    case "file":
      return baseName(filePath ?? "");
    case "dam":
      return damFile?.name ?? "";
    case "premiere":
    case "miris":
      return type;
  }
}

/** What the preview shows, as one text: when it changes, the preview begins anew. */
export function previewSourceKey(source: SelectedSource | null, isHdr: boolean): string {
  if (!source) return "";
  const isFile = source.type === "file" || source.type === "dam";
  return [nameOf(source), ...(isHdr ? ["hdr"] : []), ...(isFile ? [source.type] : [])].join("|");
}
