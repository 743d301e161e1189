import { type PointerEvent, useRef, useState } from "react";
import type { StreamEntry } from "../../../realtime/events/streams";
import { MirisPreviewControls } from "../../../scene3d/MirisPreviewControls";
import { type CaptureScene, MirisSceneViewer } from "../../../scene3d/MirisSceneViewer";
import { ScenePaused } from "../../../scene3d/ScenePaused";
import { useMirisOrientationSync } from "../../../scene3d/useMirisOrientationSync";
import { mergeClassNames } from "../../../ui/mergeClassNames";
import { toast } from "../../../ui/toast";
import { clearOfClientBar } from "../clearOfClientBar";
import { useMirisThumbnailCapture } from "./useMirisThumbnailCapture";

export interface SceneStageProps {
  stream: StreamEntry;
  /** Null until the key has arrived. */
  viewerKey: string | null;
  assetId: string | undefined;
  /** The room's controls are visible. */
  showOverlay: boolean;
}

let isExplained = false;

/** Once a visit: a drag that turns nothing looks like a fault. */
function explainFixedScene({ buttons }: PointerEvent): void {
  if (isExplained || buttons === 0) return;
  isExplained = true;
  toast.info("Only presenters can turn this scene", { group: "scene-fixed" });
}

/** A 3D scene on the stage, with its controls. */
export function SceneStage({ viewerKey, assetId, ...rest }: SceneStageProps) {
  return viewerKey && assetId ? <OpenScene viewerKey={viewerKey} assetId={assetId} {...rest} /> : null;
}

interface OpenSceneProps extends SceneStageProps {
  viewerKey: string;
  assetId: string;
}

function OpenScene({ stream, viewerKey, assetId, showOverlay }: OpenSceneProps) {
  const { roomId, mirisMetadata } = stream;
  const [isRendering, setRendering] = useState(true);
  const captureRef = useRef<CaptureScene>(null);
  const sync = useMirisOrientationSync(roomId, mirisMetadata);
  const { hostShared, canControl, followShared } = sync;
  useMirisThumbnailCapture(captureRef, roomId, isRendering);

  return (
    <>
      {isRendering ? (
        <div
          className="contents"
          onPointerMove={sync.viewerProps.enableRotate ? undefined : explainFixedScene}
        >
          <MirisSceneViewer
            viewerKey={viewerKey}
            uuid={assetId}
            captureRef={captureRef}
            {...sync.viewerProps}
          />
        </div>
      ) : (
        <ScenePaused title="Preview paused" text="Show preview to view the 3D scene again." />
      )}
      <MirisPreviewControls
        className={mergeClassNames(
          // On a phone the line about the viewers stands below, in its full width; on the narrowest ones, two lines.
          "right-6 bottom-[85px] max-sm:bottom-[116px] max-[22rem]:bottom-[156px] transition-opacity duration-slow has-focus-visible:opacity-100",
          clearOfClientBar(),
          isRendering && "press-control",
          isRendering && !showOverlay && "opacity-0",
        )}
        renderEnabled={isRendering}
        onToggleRender={() => setRendering(!isRendering)}
        sync={
          hostShared && canControl
            ? {
                checked: followShared,
                onChange: sync.setFollowShared,
                hint: "Follow the shared model rotation and 2D zoom. Turn off for a free local camera.",
              }
            : undefined
        }
        onReset={
          isRendering && (!hostShared || canControl || !followShared) ? sync.resetPerspective : undefined
        }
      />
    </>
  );
}
