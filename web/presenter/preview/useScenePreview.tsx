import { Box } from "lucide-react";
import { useEffect, useReducer, useState } from "react";
import { LazyMirisViewer } from "../../scene3d/LazyMirisViewer";
import type { MirisStreamPreviewProps, SceneControls } from "../../scene3d/MirisStreamPreview";
import { useMirisViewerKey } from "../../scene3d/useMirisViewerKey";
import { publisherRoomIdAtom } from "../../stores/activityState";
import { shownSourceAtom } from "../../stores/presentation";
import { sharedStore, useAtomValue } from "../../stores/sharedStore";
import { useMirisStreamActions } from "../../streaming/useMirisStreamActions";
import { Spinner } from "../../ui/Spinner";
import { NO_OVERLAY } from "./previewRules";
import type { PreviewSource } from "./previewSource";

const loadPreview = async () => (await import("../../scene3d/MirisStreamPreview")).MirisStreamPreview;

/** The presented 3D scene, as the viewers see it. Null while another kind of source is selected. */
export function useScenePreview(): PreviewSource | null {
  const source = useAtomValue(shownSourceAtom);
  const { isPublishing: isLive } = useMirisStreamActions();
  const roomId = useAtomValue(publisherRoomIdAtom);
  // The next presentation can have the same room and scene, which its maker may have updated.
  const [presentation, countNext] = useReducer((count: number) => count + 1, 1);
  useEffect(
    () => sharedStore.sub(publisherRoomIdAtom, () => sharedStore.get(publisherRoomIdAtom) ?? countNext()),
    [],
  );
  const [controls, setControls] = useState<SceneControls | null>(null);
  if (source?.type !== "miris") return null;
  return {
    hasVideo: false,
    isAutoplaying: false,
    overlay: NO_OVERLAY,
    isDisabled: true,
    sceneControls: controls,
    replacement:
      isLive && roomId ? (
        <PresentedScene
          key={`${roomId} ${source.mirisAssetUuid} ${presentation}`}
          roomId={roomId}
          onControlsChange={setControls}
        />
      ) : (
        <ReadyScene />
      ),
  };
}

function PresentedScene(props: Pick<MirisStreamPreviewProps, "roomId" | "onControlsChange">) {
  const { viewerKey, assetId } = useMirisViewerKey(props.roomId);
  if (viewerKey && assetId)
    return <LazyMirisViewer load={loadPreview} props={{ viewerKey, assetId, ...props }} />;
  return (
    <div className="grid size-full place-items-center">
      <Spinner size={48} />
    </div>
  );
}

function ReadyScene() {
  return (
    <div className="flex size-full flex-col items-center justify-center gap-1 px-6 text-center text-body-sm text-ink-muted">
      <Box size={32} strokeWidth={1.25} aria-hidden />
      <h2 className="text-body-md font-semibold text-ink">Ready to present</h2>
      <p>Click Start presenting to stream this 3D scene to the meeting room.</p>
    </div>
  );
}
