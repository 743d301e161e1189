import type Hls from "hls.js";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import { sharedStore } from "../../stores/sharedStore";
import type { DAMClient } from "../sync/damClient";
import { damPlaybackControlsAtom } from "../sync/playbackState";
import { DamLiveRuntime, type DamRuntimeOptions } from "./damLiveRuntime";

interface PlaybackEngineInput {
  videoRef: RefObject<HTMLVideoElement | null>;
  client: DAMClient;
  hlsPortRef: RefObject<{ readonly instance: Hls | null } | null>;
  nativeHlsRef: RefObject<boolean>;
  options: DamRuntimeOptions;
}

/** Binds a playback engine to the player's element for as long as both are there. Null until then. */
export function usePlaybackEngine(input: PlaybackEngineInput): DamLiveRuntime | null {
  const { videoRef, client, hlsPortRef, nativeHlsRef, options } = input;
  const [created, setCreated] = useState<DamLiveRuntime | null>(null);
  const latestOptions = useRef(options);
  useLayoutEffect(() => {
    latestOptions.current = options;
  });
  useEffect(() => {
    if (!videoRef.current) return;
    const next = new DamLiveRuntime(videoRef.current, client, {
      options: () => latestOptions.current,
      hls: () => hlsPortRef.current?.instance ?? null,
      isNativeHls: () => nativeHlsRef.current,
    });
    setCreated(next);
    // They stay in the atom afterwards: their play and pause then go straight to the room.
    sharedStore.set(damPlaybackControlsAtom, next.controller);
    return () => next.dispose();
  }, [videoRef, client, hlsPortRef, nativeHlsRef]);
  return created?.client === client ? created : null;
}
