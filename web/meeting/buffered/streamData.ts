import type { PlaybackScope } from "../../api/playbackScope";
import { reportedPath } from "../../platform/redactUrl";
import type { DAMStreamData } from "../../playback/sync/damClient";
import { serverNow } from "../../playback/sync/serverClock";
import type { DamMetadata } from "../../realtime/events/files";
import type { WatchAnswer } from "../../realtime/events/streams";
import { DamType, PlaybackCommand, PlaybackMode } from "../../stores/vocabulary";
import { type ManifestChoice, parseMediaServer, screenshareManifestUrl } from "./manifestUrls";

/** The watch response cannot be played. The message is the reason that the retry log gives. */
export class SetupError extends Error {
  override readonly name = "SetupError";
}

/** Returns the file's description; a key-system configuration beside it counts as the file's own. */
export function fileOfAnswer({ damMetadata, drmConfig }: WatchAnswer): DamMetadata | undefined {
  return damMetadata ? { ...damMetadata, drmConfig: damMetadata.drmConfig ?? drmConfig } : undefined;
}

/** What a file is and where it lies, without its playback position. */
export function fileSourceData(
  file: DamMetadata,
  { manifestUrls, usePreview }: ManifestChoice,
): DAMStreamData {
  return {
    assetId: file.assetId,
    damType: file.damType ?? undefined,
    manifestUrls,
    spriteUrl: file.spriteUrl ?? null,
    vttUrl: file.vttUrl ?? null,
    thumbnailsM3u8Url: file.thumbnailsM3u8Url ?? undefined,
    duration: file.duration ?? undefined,
    mode: file.mode ?? undefined,
    drmConfig: (!usePreview && file.drmConfig) || undefined,
    drmProtected: file.drmProtected || undefined,
    isPreview: usePreview,
  };
}

/** Where a file stood when the viewer joined. */
export const filePlaybackData = ({
  damType,
  isLooping,
  playbackState: state,
}: DamMetadata): DAMStreamData => ({
  action: state?.action ?? PlaybackCommand.PAUSE,
  videoTime: state?.videoTime ?? 0,
  updatedAt: state?.updatedAt ?? serverNow(),
  localPlaylistPosition:
    damType === DamType.MEDIAPACKAGE ? undefined : (state?.localPlaylistPosition ?? undefined),
  isLooping: isLooping ?? state?.isLooping ?? false,
});

/** Returns how a buffered screenshare is played, and the scope of its media cookie. Throws `SetupError`. */
export function screenshareSource(
  answer: WatchAnswer,
  meetingId: string,
): { data: DAMStreamData; scope: PlaybackScope } {
  const { roomId, streamId, forensicHlsUrl } = answer;
  const live = (assetId: string, url: string): DAMStreamData => ({
    damType: DamType.MEDIAMTX,
    assetId,
    manifestUrls: { high: url, low: url },
    action: PlaybackCommand.PLAY,
    videoTime: 0,
    updatedAt: serverNow(),
    mode: PlaybackMode.REMUX,
    publishStreamId: streamId ?? undefined,
  });
  if (forensicHlsUrl) {
    console.info(`[BufferedScreenshare] using forensic HLS url: ${reportedPath(forensicHlsUrl)}`);
    return { data: live(roomId, forensicHlsUrl), scope: { kind: "forensic-screenshare", roomId, meetingId } };
  }
  const server = mediaServerOf(answer);
  if (!streamId) {
    console.warn(
      `[useDAMConnection] buffered screenshare ${roomId} carried no streamId — cannot build playback URL`,
    );
    throw new SetupError("no streamId");
  }
  const drmConfig = answer.drmConfig ?? undefined;
  const url = screenshareManifestUrl(answer, { ...server, streamId });
  console.info(
    `[BufferedScreenshare] viewer HLS url (raw, no transcode, drm=${Boolean(drmConfig)}): ${reportedPath(url)}`,
  );
  return {
    data: { ...live(streamId, url), drmConfig },
    scope: { kind: "screenshare", roomId: streamId, ...server, meetingId },
  };
}

function mediaServerOf({ roomId, server }: WatchAnswer) {
  if (!server?.wsUrl) {
    console.warn(`[useDAMConnection] No server wsUrl for buffered screenshare ${roomId}`);
    throw new SetupError("no server wsUrl");
  }
  try {
    return parseMediaServer(server.wsUrl);
  } catch (cause) {
    console.error(`[useDAMConnection] Failed to create mediamtx client for ${roomId}:`, cause);
    throw new SetupError("could not build the playback URL", { cause });
  }
}
