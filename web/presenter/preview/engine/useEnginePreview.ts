import { type RefObject, useEffect, useState } from "react";
import { isJanusPublishingAtom, streamingStatusAtom } from "../../../stores/activityState";
import { shownSourceAtom } from "../../../stores/presentation";
import { pipelineOf } from "../../../stores/selectedSource";
import { useAtomValue } from "../../../stores/sharedStore";
import { hdrEnabledAtom, isLocalPublisherActiveAtom } from "../../../streaming/store/streamingState";
import { loopbackOverlayState, previewSourceKey } from "../previewRules";
import type { PreviewSource } from "../previewSource";
import { fileTransport, useFilePlaybackActions } from "./filePlaybackActions";
import { useLoopbackPreview } from "./useLoopbackPreview";
import { useNativeFilePlaybackSync } from "./useNativeFilePlaybackSync";

/** The engine's own output, over a loopback connection. */
export function useEnginePreview(
  videoRef: RefObject<HTMLVideoElement | null>,
  isOn: boolean,
): PreviewSource | null {
  const source = useAtomValue(shownSourceAtom);
  const { initialized = false, publishers } = useAtomValue(streamingStatusAtom);
  const isSelected = source !== null && pipelineOf(source) === "engine";
  const isFile = source?.type === "file";
  const fileActions = useFilePlaybackActions();
  const loopback = useLoopbackPreview({
    shouldConnect: isOn && initialized && isSelected,
    isTaken: useAtomValue(isLocalPublisherActiveAtom),
    sourceKey: previewSourceKey(source, useAtomValue(hdrEnabledAtom)),
  });
  useNativeFilePlaybackSync({ isActive: useAtomValue(isJanusPublishingAtom) && isFile });

  const { stream } = loopback;
  const [shownStream, setShownStream] = useState<MediaStream | null>(null);
  useEffect(() => {
    const video = videoRef.current;
    if (!video || !stream) return;
    video.srcObject = stream;
    // The first frame comes up to some seconds after the track.
    const noteFrame = () => setShownStream(stream);
    video.addEventListener("loadeddata", noteFrame);
    return () => {
      video.removeEventListener("loadeddata", noteFrame);
      video.srcObject = null;
    };
  }, [videoRef, stream]);

  if (!isSelected) return null;
  const hasVideo = loopback.hasVideoTrack && stream === shownStream;
  return {
    hasVideo,
    isAutoplaying: true,
    overlay: loopbackOverlayState({ ...loopback, hasVideo }, publishers?.local),
    isDisabled: loopback.isBlocked,
    transport: isFile ? fileTransport(fileActions) : undefined,
  };
}
