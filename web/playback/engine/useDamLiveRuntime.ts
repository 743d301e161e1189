import type Hls from "hls.js";
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { DamType } from "../../stores/vocabulary";
import { sourceKeyOf } from "../player/sourceKey";
import { type DAMClient, useDAMClientValue } from "../sync/damClient";
import { availabilityCap } from "../sync/playbackRecord";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import { NOOP_PLAYBACK_CONTROLS, type PlaybackControls } from "../sync/playbackState";
import type { DamRuntimeOptions } from "./damLiveRuntime";
import { usePlaybackEngine } from "./usePlaybackEngine";
import { usePlaybackRecordEcho } from "./usePlaybackRecordEcho";
import { usePlaybackTelemetry } from "./usePlaybackTelemetry";

/** `until` is the end of what is there of a film that is still being uploaded. */
export type RoomPlayhead = () => { position: number; playing: boolean; until?: number | null };

/** What a player asks of the runtime that drives its element. Stable. */
export interface PlayerRuntime {
  roomPlayhead: RoomPlayhead;
  ignoreElementEvents(): () => void;
}

/**
 * Keeps the player's element in step with the room, and publishes its state and controls to the playback
 * atoms. Playback itself never re-renders the caller. `generation` changes with every player instance.
 */
export function useDamLiveRuntime(
  videoRef: RefObject<HTMLVideoElement | null>,
  client: DAMClient,
  hlsPortRef: RefObject<{ readonly instance: Hls | null } | null>,
  generation: number,
  options: DamRuntimeOptions,
  nativeHlsRef: RefObject<boolean>,
): { controller: PlaybackControls } & PlayerRuntime {
  const sourceKey = useDAMClientValue(client, sourceKeyOf);
  const damType = useDAMClientValue(client, (current) => current.getDAMStreamData().damType);
  // A buffered screenshare has no record.
  const channel = damType === DamType.MEDIAMTX ? null : getPlaybackRecordChannel();

  const runtime = usePlaybackEngine({ videoRef, client, hlsPortRef, nativeHlsRef, options });
  const { record, playhead } = usePlaybackRecordEcho({ channel, client, runtime });
  const latestRuntime = useRef(runtime);
  useLayoutEffect(() => {
    latestRuntime.current = runtime;
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each source
  useEffect(() => runtime?.hydrate(), [runtime, sourceKey]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each player instance
  useEffect(() => runtime?.attachPlayer(), [runtime, generation]);
  usePlaybackTelemetry(
    // biome-ignore lint/correctness/useExhaustiveDependencies: the pipeline follows the type
    useMemo(
      () => (runtime && channel ? runtime.telemetrySource(channel) : null),
      [runtime, channel, damType],
    ),
  );

  const playerRuntime = useMemo(
    (): PlayerRuntime => ({
      roomPlayhead() {
        const { current: runtime } = latestRuntime;
        const held = record();
        const { position, playing } = playhead();
        return {
          position: runtime?.awaitedStart() ?? position,
          playing: playing && !runtime?.awaitsRound(),
          until: held && availabilityCap(held),
        };
      },
      ignoreElementEvents: () => latestRuntime.current?.ignoreElementEvents() ?? (() => {}),
    }),
    [record, playhead],
  );
  return { controller: runtime?.controller ?? NOOP_PLAYBACK_CONTROLS, ...playerRuntime };
}
