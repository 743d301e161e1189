import type { JanusViewerClient } from "../../live/janusViewerClient";
import { Stage, type StageProps } from "../Stage";
import { useLiveSource } from "./useLiveSource";

export function LiveStage(props: StageProps<JanusViewerClient>) {
  return <Stage {...props} source={useLiveSource(props)} />;
}
