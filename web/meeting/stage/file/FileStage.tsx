import type { DAMClient } from "../../../playback/sync/damClient";
import { Stage, type StageProps } from "../Stage";
import { useFileSource } from "./useFileSource";

export function FileStage(props: StageProps<DAMClient>) {
  return <Stage {...props} source={useFileSource(props)} />;
}
