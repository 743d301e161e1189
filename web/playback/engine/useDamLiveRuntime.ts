import type Hls from "hls.js";
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { sharedStore } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { sourceKeyOf } from "../player/sourceKey";
import { type DAMClient, useDAMClientValue } from "../sync/damClient";
import { positionFromRecord } from "../sync/extrapolation";
import { availabilityCap } from "../sync/playbackRecord";
import { getPlaybackRecordChannel } from "../sync/playbackRecordChannel";
import {
  damPlaybackControlsAtom,
  NOOP_PLAYBACK_CONTROLS,
  type PlaybackControls,
} from "../sync/playbackState";
import { DamLiveRuntime, type DamRuntimeOptions, recordForClient } from "./damLiveRuntime";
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

  const [created, setCreated] = useState<DamLiveRuntime | null>(null);
  const runtime = created?.client === client ? created : null;
  const latest = useRef({ options, channel, client, runtime });
  useLayoutEffect(() => {
    latest.current = { options, channel, client, runtime };
  });

  useEffect(() => {
    if (!videoRef.current) return;
    const next = new DamLiveRuntime(videoRef.current, client, {
      options: () => latest.current.options,
      hls: () => hlsPortRef.current?.instance ?? null,
      isNativeHls: () => nativeHlsRef.current,
    });
    setCreated(next);
    // They stay in the atom afterwards: their play and pause then go straight to the room.
    sharedStore.set(damPlaybackControlsAtom, next.controller);
    return () => next.dispose();
  }, [videoRef, client, hlsPortRef, nativeHlsRef]);

  useEffect(() => channel?.watch(client.roomId), [channel, client]);
  useEffect(() => (channel ? runtime?.connect(channel) : undefined), [runtime, channel]);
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
        const { channel, client, runtime } = latest.current;
        const record = recordForClient(channel, client);
        const { position, playing } = positionFromRecord(record, client);
        return {
          position: runtime?.awaitedStart() ?? position,
          playing: playing && !runtime?.awaitsRound(),
          until: record && availabilityCap(record),
        };
      },
      ignoreElementEvents: () => latest.current.runtime?.ignoreElementEvents() ?? (() => {}),
    }),
    [],
  );
  return { controller: runtime?.controller ?? NOOP_PLAYBACK_CONTROLS, ...playerRuntime };
}
