import { memo, type Ref, type RefObject, useRef } from "react";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { isNextVideoAwaitedAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { STAGE_OF } from "../../stores/stageOf";
import { mutedAtom } from "../../stores/viewerSound";
import { useOnDemand } from "../../ui/onDemand";
import type { DrawingTool, StrokeStyle } from "../annotations/useDrawingControls";
import { JanusViewerClient } from "../live/janusViewerClient";
import { EmptyView, WhileConnected } from "./EmptyView";
import { LastFrame } from "./LastFrame";
import { LiveStage } from "./live/LiveStage";
import { loadFileStage } from "./loadFileStage";
import type { MainVideoHandle } from "./Stage";
import { LOADING_STREAM_TEXT, StageCover } from "./StageCover";
import type { RoomClient } from "./stageSource";
import { usePageWatchSession } from "./useWatchSession";

interface MainVideoProps extends StrokeStyle {
  meetingId: string;
  /** Receives the active stream; null between two attempts. */
  client: RoomClient | null;
  activeStream: StreamEntry | undefined;
  watermark: RoomWatermark | undefined;
  /** The room's controls are visible. */
  showOverlay: boolean;
  /** Null unless the viewer is drawing. */
  drawTool: DrawingTool | null;
  ref: Ref<MainVideoHandle>;
}

const loadSceneStage = () => import("./scene/MirisStage");

/**
 * The meeting's stage: the active stream's video, or the reason why there is none. Each kind of stream is a
 * `StageSource` with a component of its own. That of live video is always there; the others load when they are listed.
 */
export const MainVideo = memo(function MainVideo(props: MainVideoProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const stageRef = useRef<HTMLDivElement>(null);
  return (
    <>
      <div ref={stageRef} className="contents">
        <StageOfKind {...props} videoRef={videoRef} />
      </div>
      <LastFrame videoRef={videoRef} stageRef={stageRef} watermark={props.watermark} />
    </>
  );
});

interface StageOfKindProps extends MainVideoProps {
  videoRef: RefObject<HTMLVideoElement | null>;
}

function StageOfKind({ client, activeStream, ...room }: StageOfKindProps) {
  const isMuted = useAtomValue(mutedAtom);
  const isAwaited = useAtomValue(isNextVideoAwaitedAtom);
  const session = usePageWatchSession();
  const live = client instanceof JanusViewerClient ? client : null;
  const file = client instanceof JanusViewerClient ? null : client;
  const listed = activeStream && STAGE_OF[activeStream.streamType];
  // A client of the stream before goes on until the next one has its own.
  const shown = file ? "file" : live && listed !== "scene" ? "live" : listed;
  const hasNoStream = !activeStream || !shown;
  const isMirisStream = shown === "scene";
  const FileStage = useOnDemand(loadFileStage, shown === "file").loaded?.FileStage;
  const MirisStage = useOnDemand(loadSceneStage, isMirisStream).loaded?.MirisStage;

  const loading = <StageCover text={LOADING_STREAM_TEXT} />;
  if (isAwaited) return <WhileConnected>{loading}</WhileConnected>;
  if (hasNoStream) return <EmptyView />;
  const stage = { ...room, isMuted, session, stream: activeStream };
  switch (shown) {
    case "live":
      return <LiveStage {...stage} client={live} />;
    case "file":
      return FileStage ? <FileStage {...stage} client={file} /> : loading;
    case "scene":
      return MirisStage ? <MirisStage {...stage} client={null} /> : loading;
    default:
      return shown satisfies never;
  }
}
