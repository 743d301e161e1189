import type Hls from "hls.js";
import type { Events } from "hls.js";
import { useEffect, useRef, useState } from "react";
import { errorMessage } from "../../../lib/errorMessage";
import { meetingDamAssetIdAtom } from "../../../stores/activityState";
import { progressiveSeekHandlerAtom } from "../../../stores/progressiveSeek";
import { sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { PLAYLIST_TYPE } from "../transport/PresignedUrlWindow";
import { followPresentedFilm } from "./followPresentedFilm";
import { HlsSegmenter, type HlsSegmenterEvents } from "./HlsSegmenter";
import { createLocalSegmentLoader } from "./localSegmentLoader";
import { buildLocalPlaylist } from "./playlists";
import {
  currentProgressiveSessionAtom,
  isSegmentReady,
  markProgressivePlaybackStartedAtom,
  PLAYABLE_SEGMENTS,
  type ProgressiveUploadSession,
  removeProgressiveSessionAtom,
  SegmentState,
} from "./progressiveSession";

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

/** Owns an upload engine for the life of the component, and offers its session to players. The functions are stable. */
export function useProgressiveHLS(options: ProgressiveHLSOptions) {
  const latest = useRef(options);
  useEffect(() => {
    latest.current = options;
  });
  const [{ seeks, ...activity }, setActivity] = useState<Activity>({ ...AT_REST, seeks: 0 });
  const [{ segmenter, ...controls }] = useState(() =>
    createControls(
      () => latest.current,
      (change) => setActivity((current) => ({ ...current, ...change })),
    ),
  );
  const session = useAtomValue(currentProgressiveSessionAtom);
  const sessionId = session?.sessionId;
  const { onSeek } = controls;

  useEffect(() => () => segmenter.abortRun(), [segmenter]);
  useEffect(followPresentedFilm, []);

  const { playlistUrl } = activity;
  useEffect(() => (playlistUrl ? () => URL.revokeObjectURL(playlistUrl) : undefined), [playlistUrl]);

  useEffect(() => {
    if (!sessionId) return;
    // It outlives the run, so that viewers can seek in a film that waits for its turn.
    sharedStore.set(progressiveSeekHandlerAtom, {
      assetId: sessionId,
      handler: (assetTimeSec) => onSeek(assetTimeSec, sessionId),
    });
    // Once the meeting has moved on to another file, the upload returns to the start of this one.
    let wasShown = sharedStore.get(meetingDamAssetIdAtom) === sessionId;
    const unsubscribe = sharedStore.sub(meetingDamAssetIdAtom, () => {
      if (wasShown) segmenter.handleSeek(sessionId, 0).catch(() => {});
      wasShown = sharedStore.get(meetingDamAssetIdAtom) === sessionId;
    });
    return unsubscribe;
  }, [sessionId, segmenter, onSeek]);

  return { ...controls, session, isSeeking: seeks > 0, state: { ...activity, ...progressOf(session) } };
}

function progressOf(session: ProgressiveUploadSession | null) {
  const segments = session?.segments ?? [];
  const percentOf = (count: number) => (count && count / segments.length) * 100;
  const segmentsReady = segments.filter(isSegmentReady).length;
  return {
    segmentationProgress: percentOf(segmentsReady),
    uploadProgress: percentOf(segments.filter(({ state }) => state === SegmentState.Uploaded).length),
    segmentsReady,
    totalSegments: segments.length,
    canPlay: segmentsReady >= PLAYABLE_SEGMENTS,
  };
}

function createControls(options: () => ProgressiveHLSOptions, update: (change: Partial<Activity>) => void) {
  let seeks = 0;
  const getSession = () => sharedStore.get(currentProgressiveSessionAtom);
  const segmenter: HlsSegmenter = new HlsSegmenter({
    onPlaybackReady() {
      const session = getSession();
      if (!session) return;
      const playlistUrl = URL.createObjectURL(
        new Blob([buildLocalPlaylist(session)], { type: PLAYLIST_TYPE }),
      );
      update({ playlistUrl });
      options().onPlaybackReady(playlistUrl);
    },
    onError(error, confirmedSegments) {
      update({ error: errorMessage(error) });
      options().onError(error, confirmedSegments);
    },
  });
  const stop = () => {
    segmenter.stopSegmentation();
    update({ isActive: false, playlistUrl: null });
  };

  return {
    segmenter,
    async start(...request: Parameters<HlsSegmenter["startSegmentation"]>) {
      update({ ...AT_REST, isActive: true });
      const session = await segmenter.startSegmentation(...request);
      update({ isActive: segmenter.isRunning });
      return session;
    },
    stop,
    /** Ends the run. The next one of this file continues from what is stored. */
    pause() {
      segmenter.abortRun();
      update({ isActive: false });
    },
    /** Drops all that is kept of an upload, its session included. */
    cleanup(assetId: string) {
      segmenter.discard(assetId);
      sharedStore.set(progressiveSeekHandlerAtom, { assetId, handler: null });
      sharedStore.set(removeProgressiveSessionAtom, assetId);
      if (!segmenter.isRunning) update(AT_REST);
    },
    async onSeek(assetTimeSec: number, sessionId = getSession()?.sessionId ?? "") {
      update({ seeks: ++seeks });
      try {
        return await segmenter.handleSeek(sessionId, assetTimeSec);
      } finally {
        update({ seeks: --seeks });
      }
    },
    getHlsLoader: () => createLocalSegmentLoader(getSession),
    configureHls(player: Hls) {
      player.on("hlsManifestLoaded" as Events.MANIFEST_LOADED, () => {
        sharedStore.set(markProgressivePlaybackStartedAtom, getSession()?.sessionId ?? "");
      });
    },
  };
}
