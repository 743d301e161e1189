import { hasWebKitMediaKeys } from "../../platform/platform";
import { PlaybackMode } from "../../stores/vocabulary";
import type { DAMClient, DAMStreamData } from "../sync/damClient";
import { usesFairplayMse } from "./drm/keySystems";

/** The FairPlay configuration of a stream that Safari's own player plays. */
export const nativeFairplayOf = (data: DAMStreamData) =>
  hasWebKitMediaKeys() && !usesFairplayMse(data) ? data.drmConfig?.fairplay : undefined;

/**
 * Changes when the client's source needs another player. The URL alone doesn't tell: it may get a fresh signature, or
 * the end of a channel's time window, and hls.js takes that up as it goes. An element that loads the URL itself can't.
 */
export function sourceKeyOf(client: DAMClient): string | null {
  const url = client.getStream()?.manifestUrl;
  if (!url) return null;
  const data = client.getDAMStreamData();
  const loadsItself = data.mode === PlaybackMode.DIRECT || nativeFairplayOf(data) !== undefined;
  return `${data.assetId} ${loadsItself ? url : playlistOf(url)}`;
}

function playlistOf(url: string): string {
  const [path, query] = url.split("?");
  return `${path} ${new URLSearchParams(query).get("start") ?? ""}`;
}
