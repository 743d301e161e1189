import { getDeviceType, getOperatingSystem } from "../platform/platform";
import { postJson } from "./jsonRequests";
import type { PlaybackScope } from "./playbackScope";
import { record } from "./readJson";
import { requestPlatform } from "./requestPlatform";

/** The media cookie that a response has set, as far as the page can know it. */
export interface PlaybackCookieGrant {
  expiresAt?: number | string | null;
  resourcePaths: string[];
  token?: string | null;
}

function scopeBody(scope: PlaybackScope): Record<string, unknown> {
  const device = () => ({
    deviceType: getDeviceType(),
    operatingSystem: getOperatingSystem(),
    platform: requestPlatform(),
  });
  switch (scope.kind) {
    case "preview":
      return { damType: scope.damType, assetId: scope.assetId };
    case "publisher":
      return { roomId: scope.roomId, serverIp: scope.serverIp, isPublisher: true, region: scope.region };
    case "screenshare":
      return {
        roomId: scope.roomId,
        serverIp: scope.serverIp,
        region: scope.region,
        meetingId: scope.meetingId,
        ...device(),
      };
    case "forensic-screenshare":
      return { roomId: scope.roomId, forensicScreenshare: true, meetingId: scope.meetingId, ...device() };
    case "viewer":
      return { roomId: scope.roomId, meetingId: scope.meetingId, ...device() };
  }
}

const readGrant = record<Partial<PlaybackCookieGrant> & { resourcePath?: string }>();

/** Has the service set the media cookie for one scope. */
export async function requestPlaybackCookie(
  scope: PlaybackScope,
  priorToken: string | null,
): Promise<PlaybackCookieGrant> {
  const body = Object.fromEntries(
    Object.entries({ ...scopeBody(scope), priorToken }).filter(([, value]) => value != null && value !== ""),
  );
  const grant = await postJson("/dam/playback-cookie", body, readGrant);
  return { expiresAt: grant.expiresAt, resourcePaths: grantedPaths(grant), token: grant.token };
}

export function grantedPaths(answer: { resourcePaths?: unknown; resourcePath?: unknown }): string[] {
  const paths = Array.isArray(answer.resourcePaths) ? answer.resourcePaths : [answer.resourcePath];
  return paths.filter((path): path is string => typeof path === "string" && path !== "");
}
