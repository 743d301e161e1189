import type Hls from "hls.js";
import type { Events } from "hls.js";
import { useEffect, useState } from "react";
import { errorMessage } from "../../../lib/errorMessage";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import type { HlsSegmenterEvents } from "./HlsSegmenter";
import { createLocalSegmentLoader } from "./localSegmentLoader";
import { localPlaylistUrl } from "./playlists";
import {
  currentProgressiveSessionAtom,
  isSegmentReady,
  markProgressivePlaybackStartedAtom,
  PLAYABLE_SEGMENTS,
  removeProgressiveSessionAtom,
} from "./progressiveSession";
import { useHlsSegmenter } from "./useHlsSegmenter";

export interface ProgressiveHLSOptions {
  /** Gets the URL of the local playlist. */
  onPlaybackReady(playlistUrl: string): void;
  onError: HlsSegmenterEvents["onError"];
}

interface Activity {
  isActive: boolean;
  playlistUrl: string | null;
  error: string | null;
  /** Seeks that have not settled. */
  seeks: number;
}

const AT_REST = { isActive: false, playlistUrl: null, error: null };

const getSession = () => sharedStore.get(currentProgressiveSessionAtom);

/**
 * The upload engine, with what it has of the current film for a player on this page. Its functions are stable. It renders
 * with every segment.
 */
export function useProgressiveHLS({ onPlaybackReady, onError }: ProgressiveHLSOptions) {
  const [{ seeks, ...activity }, setActivity] = useState<Activity>({ ...AT_REST, seeks: 0 });
  const update = (change: Partial<Activity>) => setActivity((current) => ({ ...current, ...change }));
  const engine = useHlsSegmenter({
    onPlaybackReady() {
      const session = getSession();
      if (!session) return;
      const playlistUrl = localPlaylistUrl(session);
      update({ playlistUrl });
      onPlaybackReady(playlistUrl);
    },
    onError(error, confirmedSegments) {
      update({ error: errorMessage(error) });
      onError(error, confirmedSegments);
    },
  });
  const [controls] = useState(() => createControls(engine, update));
  const session = useAtomValue(currentProgressiveSessionAtom);

  const { playlistUrl } = activity;
  useEffect(() => (playlistUrl ? () => URL.revokeObjectURL(playlistUrl) : undefined), [playlistUrl]);

  const { progress, totalSegments } = engine.getState();
  const segmentsReady = session?.segments.filter(isSegmentReady).length ?? 0;
  const state = {
    ...activity,
    segmentationProgress: segmentsReady && (segmentsReady / totalSegments) * 100,
    uploadProgress: progress,
    segmentsReady,
    totalSegments,
    canPlay: segmentsReady >= PLAYABLE_SEGMENTS,
  };
  return { ...controls, session, isSeeking: seeks > 0, state };
}

type Engine = ReturnType<typeof useHlsSegmenter>;

function createControls(engine: Engine, update: (change: Partial<Activity>) => void) {
  let seeks = 0;
  const isActive = () => engine.getState().isProcessing;
  return {
    check: engine.check,
    async start(...request: Parameters<Engine["startSegmentation"]>) {
      update({ ...AT_REST, isActive: true });
      const session = await engine.startSegmentation(...request);
      update({ isActive: isActive() });
      return session;
    },
    /** Ends the run. The next one of this file continues from what is stored. */
    pause() {
      engine.abortRun();
      update({ isActive: false });
    },
    /** Ends the running upload for good. */
    stop() {
      engine.stopSegmentation();
      update({ isActive: false, playlistUrl: null });
    },
    /** Drops all that is kept of an upload, its session included. */
    cleanup(assetId: string) {
      engine.discard(assetId);
      sharedStore.set(removeProgressiveSessionAtom, assetId);
      if (!isActive()) update(AT_REST);
    },
    async onSeek(assetTimeSec: number) {
      update({ seeks: ++seeks });
      try {
        return await engine.handleSeek(getSession()?.sessionId ?? "", assetTimeSec);
      } finally {
        update({ seeks: --seeks });
      }
    },
    /**
     * Not for a player that follows the room: a film with gaps has other times there than in storage.
     *
     * @public
     */
    getHlsLoader: () => createLocalSegmentLoader(getSession),
    /** @public */
    configureHls(player: Hls) {
      player.on("hlsManifestLoaded" as Events.MANIFEST_LOADED, () => {
        sharedStore.set(markProgressivePlaybackStartedAtom, getSession()?.sessionId ?? "");
      });
    },
  };
}
