import { memo, type Ref, useRef } from "react";
import type { RoomWatermark, StreamEntry } from "../../realtime/events/streams";
import { mutedAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { StreamMode } from "../../stores/vocabulary";
import { useOnDemand } from "../../ui/onDemand";
import type { DrawingTool } from "../annotations/useDrawingControls";
import { isBufferedStream } from "../buffered/bufferedClient";
import { JanusViewerClient } from "../live/janusViewerClient";
import { EmptyView } from "./EmptyView";
import { LiveStage } from "./live/LiveStage";
import { loadFileStage } from "./loadFileStage";
import type { StageHandle } from "./Stage";
import { LOADING_STREAM_TEXT, StageCover } from "./StageCover";
import type { RoomClient } from "./stageSource";
import { usePageWatchSession } from "./useWatchSession";

interface MainVideoProps {
  meetingId: string;
  /** Receives the active stream; null between two attempts. */
  client: RoomClient | null;
  activeStream: StreamEntry | undefined;
  watermark: RoomWatermark | undefined;
  /** The room's controls are visible. */
  showOverlay: boolean;
  isReadOnlyPlayback: boolean;
  /** Null unless the viewer is drawing. */
  drawTool: DrawingTool | null;
  strokeColor: string;
  ref: Ref<StageHandle>;
}

const loadSceneStage = () => import("./scene/MirisStage");

/**
 * The meeting's stage: the active stream's video, or the reason why there is none. Each kind of stream is a
 * `StageSource` with a component of its own. That of live video is always there; the others load when they are listed.
 */
export const MainVideo = memo(function MainVideo({ client, activeStream, ...room }: MainVideoProps) {
  const videoRef = useRef<HTMLVideoElement>(null);
  const isMuted = useAtomValue(mutedAtom);
  const session = usePageWatchSession();
  const live = client instanceof JanusViewerClient ? client : null;
  const file = client instanceof JanusViewerClient ? null : client;
  const isFile = client ? file !== null : activeStream !== undefined && isBufferedStream(activeStream);
  const isScene = !isFile && activeStream?.streamType === StreamMode.Miris;
  const FileStage = useOnDemand(loadFileStage, isFile).loaded?.FileStage;
  const MirisStage = useOnDemand(loadSceneStage, isScene).loaded?.MirisStage;

  if (!activeStream) return <EmptyView />;
  const stage = { ...room, videoRef, isMuted, session, stream: activeStream };
  if (!isFile && !isScene) return <LiveStage {...stage} client={live} />;
  if (isFile && FileStage) return <FileStage {...stage} client={file} />;
  if (isScene && MirisStage) return <MirisStage {...stage} client={null} />;
  return <StageCover text={LOADING_STREAM_TEXT} />;
});
