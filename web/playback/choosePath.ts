import type { HlsConfig } from "hls.js";
import type { NativeFairplayDeps } from "./player/fairplay/playNativeFairplay";

/** How a source gets into the video element. */
export type PlaybackPath =
  /** The hls.js instance has this source already. */
  | { kind: "goOn" }
  /** The hls.js instance takes up another source, on the same media source of the element. */
  | { kind: "replaceSource" }
  | { kind: "newInstance" }
  /** The element loads the file itself. */
  | { kind: "direct" }
  /** Safari's own player loads the playlist and decrypts it. */
  | { kind: "nativeFairplay"; fairplay: NativeFairplayDeps["fairplay"] }
  | { kind: "unsupported" };

export interface PathFacts {
  isDirect: boolean;
  isProtected: boolean;
  /** Set for a protected source that Safari's own player is to play. */
  nativeFairplay: NativeFairplayDeps["fairplay"] | undefined;
  /** The player had another source before. */
  isNewSource: boolean;
  /** The hls.js instance that the player has. */
  instance: { config: Pick<HlsConfig, "emeEnabled"> } | null;
  isHlsSupported: boolean;
  isManagedMediaSourceOnly: boolean;
  isFramed: boolean;
}

/**
 * What a browser without hls.js does with a protected source. Safari plays FairPlay by itself, but not in another page's
 * frame.
 */
export function chooseProtectedPlaybackMode({
  isFramed,
  nativeFairplay,
}: Pick<PathFacts, "isFramed" | "nativeFairplay">): "iframe-banner" | "native-fairplay" | "none" {
  if (isFramed) return "iframe-banner";
  return nativeFairplay ? "native-fairplay" : "none";
}

export function choosePath(facts: PathFacts): PlaybackPath {
  const { nativeFairplay, instance, isHlsSupported } = facts;
  if (facts.isDirect) return { kind: "direct" };
  if (instance && !facts.isNewSource) return { kind: "goOn" };
  // iOS lets an element play only with the media source that the user started it with. An instance's key systems are
  // fixed when it is made, so only unprotected sources can share one.
  const canShare = instance?.config.emeEnabled === false && !facts.isProtected;
  if (facts.isManagedMediaSourceOnly && canShare) return { kind: "replaceSource" };
  if (!isHlsSupported && chooseProtectedPlaybackMode(facts) !== "native-fairplay")
    return { kind: "unsupported" };
  return nativeFairplay ? { kind: "nativeFairplay", fairplay: nativeFairplay } : { kind: "newInstance" };
}
