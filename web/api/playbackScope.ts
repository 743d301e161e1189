import type { DamType } from "../stores/vocabulary";

/** One thing that the page plays or publishes, and that one media cookie covers. */
export type PlaybackScope =
  | { kind: "preview"; damType: DamType; assetId: string }
  | { kind: "viewer"; roomId: string; meetingId?: string }
  | { kind: "screenshare"; roomId: string; serverIp: string; region?: string; meetingId?: string }
  | { kind: "publisher"; roomId: string; serverIp: string; region?: string }
  | { kind: "forensic-screenshare"; roomId: string; meetingId?: string };

/**
 * Two scopes with the same key are the same scope; the meeting is carried along but does not tell them
 * apart.
 */
export function scopeKey(scope: PlaybackScope): string {
  switch (scope.kind) {
    case "preview":
      return `preview:${scope.damType}:${scope.assetId}`;
    case "viewer":
    case "forensic-screenshare":
      return `${scope.kind}:${scope.roomId}`;
    case "screenshare":
    case "publisher":
      return `${scope.kind}:${scope.region ?? ""}:${scope.serverIp}:${scope.roomId}`;
  }
}

/** The scope that a media URL names by itself. */
export function scopeFromPath(path: string): PlaybackScope | null {
  const forensic = /^\/forensic\/([^/]+)\/[^/]/.exec(path);
  if (forensic?.[1]) return { kind: "forensic-screenshare", roomId: forensic[1] };
  const live = /^\/mediamtx\/([^/]+)\/([^/]+)\/(hls|drm-hls|whip)\/([^/]+)\//.exec(path);
  const [, region, serverIp, protocol, roomId] = live ?? [];
  if (!region || !serverIp || !roomId) return null;
  return { kind: protocol === "whip" ? "publisher" : "screenshare", roomId, serverIp, region };
}

/** A workspace's own bucket is addressed like the service's. */
export function withoutBucketPrefix(path: string): string {
  return path.replace(/^\/dam-byos3\/[^/]+/, "/dam");
}
