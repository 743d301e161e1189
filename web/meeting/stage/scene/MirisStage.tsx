import { Stage, type StageProps } from "../Stage";
import { useSceneSource } from "./useSceneSource";

export function MirisStage(props: StageProps<never>) {
  return <Stage {...props} source={useSceneSource(props)} />;
}
