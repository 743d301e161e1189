import { type RefObject, useEffect, useRef, useState } from "react";
import { copyFrameToCanvas, drawVideoFrameToCanvas } from "../../playback/controls/pause/copyFrameToCanvas";
import type { RoomWatermark } from "../../realtime/events/streams";
import { isNextVideoAwaitedAtom, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { NEXT_VIDEO_MS, onRoomEvent } from "../streams/roomEvents";
import { MarkedPicture } from "./MarkedPicture";

/** By then the stage has lost its picture, or won't. */
const INTERRUPTED_MS = 2_000;

interface Still {
  presenterId: string;
  canvas: HTMLCanvasElement;
  /** Not over a video that may go on. */
  isShown: boolean;
}

const isStageLoading = () => (sharedStore.get(stageStateAtom)?.state ?? "loading") === "loading";

interface LastFrameProps {
  /** The stage's video, in whichever view. */
  videoRef: RefObject<HTMLVideoElement | null>;
  /** Holds the canvas of a 3D scene, which has no video. */
  stageRef: RefObject<HTMLElement | null>;
  watermark: RoomWatermark | undefined;
}

/**
 * Covers the stage with its last frame while its presenter goes on with something else. Protected video can't be copied:
 * there the stage shows that it is loading.
 */
export function LastFrame({ videoRef, stageRef, watermark }: LastFrameProps) {
  const [still, setStill] = useState<(Still & Pick<LastFrameProps, "watermark">) | null>(null);
  const isAwaited = useAtomValue(isNextVideoAwaitedAtom);
  const latest = useRef(watermark);
  useEffect(() => {
    latest.current = watermark;
  }, [watermark]);

  useEffect(() => {
    const mounted = new AbortController();
    onRoomEvent("presentation-over", mounted.signal, ({ presenterId, goesOn, isInDoubt }) => {
      if (!goesOn) return setStill((held) => (held?.presenterId === presenterId ? null : held));
      const canvas = document.createElement("canvas");
      const { current: video } = videoRef;
      const scene = video ? null : stageRef.current?.querySelector("canvas");
      const isCopied = video
        ? drawVideoFrameToCanvas(video, canvas)
        : scene && copyFrameToCanvas(scene, scene.width, scene.height, canvas);
      if (isCopied) {
        setStill({ presenterId, canvas, isShown: !isInDoubt, watermark: latest.current });
      }
    });
    return () => mounted.abort();
  }, [videoRef, stageRef]);

  useEffect(() => {
    if (!still) return;
    const drop = () => setStill(null);
    let isInterrupted = isStageLoading();
    const show = () => setStill({ ...still, isShown: true });
    if (isInterrupted && !still.isShown) return show();
    const limits = [
      setTimeout(() => isInterrupted || !still.isShown || drop(), INTERRUPTED_MS),
      setTimeout(drop, NEXT_VIDEO_MS),
    ];
    const unsubscribe = sharedStore.sub(stageStateAtom, () => {
      if (isStageLoading()) {
        isInterrupted = true;
        if (!still.isShown) show();
      } else if (isInterrupted) drop();
    });
    return () => {
      for (const limit of limits) clearTimeout(limit);
      unsubscribe();
    };
  }, [still]);

  // The stage tells that it is loading only after it was painted without a picture.
  if (!still || !(still.isShown || isAwaited)) return null;
  const { canvas } = still;
  const ratio = canvas.width / canvas.height;
  return (
    <div
      data-last-frame
      className="absolute inset-0 z-cover grid place-items-center bg-stage [container-type:size]"
    >
      {/* The watermark keeps its place in the picture. */}
      <div className="relative" style={{ aspectRatio: ratio, width: `min(100cqw, ${100 * ratio}cqh)` }}>
        <MarkedPicture videoRef={null} watermark={still.watermark} hasPicture>
          <div
            className="contents"
            ref={(holder) => {
              canvas.className = "size-full";
              holder?.replaceChildren(canvas);
            }}
          />
        </MarkedPicture>
      </div>
    </div>
  );
}
