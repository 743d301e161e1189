import { useCallback, useEffect, useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { bootLoader } from "../../../platform/bootLoader";
import { needsOwnHdrConversion } from "../../../platform/hdrConversion";
import { stageStateAtom } from "../../../stores/meetingRoomState";
import { atom, sharedStore, useAtomValue } from "../../../stores/sharedStore";
import { StreamMode } from "../../../stores/vocabulary";
import { firstPictureTracker } from "../../live/firstPictureTracker";
import { liveRoomAtom } from "../../live/liveView";
import { meetingAhead, takeAhead } from "../../state/meetingAhead";
import { activeStreamAtom, streamListAtom } from "../../streams/streamsState";
import { MarkedPicture } from "../MarkedPicture";
import { useStreamClient } from "../useStreamClient";
import { createLiveVideo } from "./liveVideo";

interface PictureAheadProps {
  videoRef: { readonly current: HTMLVideoElement };
  onPicture(): void;
}

/**
 * The active stream, if a plain video element can show it; undefined until the list is there. Null when there is no
 * stream, or when it needs the stage: for a forensic watermark, a conversion of HDR, or a player.
 */
const streamAheadAtom = atom((get) => {
  const stream = get(activeStreamAtom);
  const { isLoading, streams } = get(streamListAtom);
  if (!stream) return isLoading || streams.length > 0 ? undefined : null;
  const { streamType, forensicWatermarkEnabled, colorTransfer } = stream;
  const isShownAsItComes = !forensicWatermarkEnabled && !(colorTransfer && needsOwnHdrConversion());
  return streamType === StreamMode.WebRTC && isShownAsItComes ? stream : null;
});

function PictureAhead({ videoRef, onPicture }: PictureAheadProps) {
  const { current: video } = videoRef;
  const roomId = useAtomValue(streamAheadAtom)?.roomId ?? "";
  const watermark = useAtomValue(streamListAtom).watermarks[roomId];
  const live = useAtomValue(liveRoomAtom);
  const stream = useStreamClient(live?.roomId === roomId ? live.client : null).streamState.mediaStream;
  const [shown, setShown] = useState<MediaStream | null>(null);
  const hasPicture = stream !== null && shown === stream;
  useEffect(() => {
    video.srcObject = stream;
    const frame = video.requestVideoFrameCallback?.(() => {
      // Rendered at once, so that this frame is the first one on the screen.
      flushSync(() => setShown(stream));
      firstPictureTracker.firstFrame(roomId);
      onPicture();
    });
    return () => video.cancelVideoFrameCallback?.(frame);
  }, [video, stream, roomId, onPicture]);

  useLayoutEffect(() => bootLoader.setHidden(hasPicture), [hasPicture]);

  const holdVideo = useCallback((holder: HTMLElement | null) => void holder?.append(video), [video]);
  return (
    <div className={`pointer-events-none fixed inset-0 z-9999 bg-stage ${hasPicture ? "" : "opacity-0"}`}>
      <MarkedPicture videoRef={videoRef} watermark={watermark} hasPicture={hasPicture}>
        <div ref={holdVideo} />
      </MarkedPicture>
    </div>
  );
}

/**
 * Shows the live stream of the stage before the application runs, until the stage has taken the picture over or
 * shows something else. Settles with the first frame, or when none is to be expected.
 */
export function showPictureAhead(): Promise<void> {
  return new Promise((resolve) => {
    const video = createLiveVideo();
    const container = document.body.appendChild(document.createElement("div"));
    const root = createRoot(container);
    const end = () => {
      for (const stop of stops.splice(0)) stop();
      container.remove();
      // Not at once: React may be rendering the application's stage, which takes the video.
      queueMicrotask(() => root.unmount());
      resolve();
    };
    const check = () => {
      const stage = sharedStore.get(stageStateAtom);
      const isOver = stage ? stage.state !== "loading" : bootLoader.isGone;
      if (stops.length === 0 || (!isOver && sharedStore.get(streamAheadAtom) !== null)) return;
      takeAhead("picture");
      video.srcObject = null;
      bootLoader.setHidden(false);
      end();
    };
    const stops = [sharedStore.sub(stageStateAtom, check), sharedStore.sub(streamAheadAtom, check)];
    void bootLoader.gone.then(check);
    meetingAhead.picture = { video, onTaken: end };
    root.render(<PictureAhead videoRef={{ current: video }} onPicture={resolve} />);
    check();
  });
}
