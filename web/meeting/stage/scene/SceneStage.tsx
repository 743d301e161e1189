import { type PointerEvent, useEffect, useRef, useState } from "react";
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
  /** A text or a cover lies over the scene. */
  isOverlaid: boolean;
  onStatusChange: (status: "loading" | "shown") => void;
}

/** What happens to a drag, once a visit. */
const explained = new Set<string>();

function explainOnce(text: string): void {
  if (explained.has(text)) return;
  explained.add(text);
  toast.info(text, { group: "scene-gestures" });
}

/** A 3D scene on the stage, with its controls. */
export function SceneStage({ viewerKey, assetId, ...rest }: SceneStageProps) {
  return viewerKey && assetId ? <OpenScene viewerKey={viewerKey} assetId={assetId} {...rest} /> : null;
}

interface OpenSceneProps extends SceneStageProps {
  viewerKey: string;
  assetId: string;
}

function OpenScene({ stream, viewerKey, assetId, showOverlay, isOverlaid, onStatusChange }: OpenSceneProps) {
  const { roomId, mirisMetadata } = stream;
  const [isRendering, setRendering] = useState(true);
  const [isLoaded, setLoaded] = useState(false);
  const captureRef = useRef<CaptureScene>(null);
  const sync = useMirisOrientationSync(roomId, mirisMetadata);
  const { hostShared, canControl, followShared } = sync;
  useMirisThumbnailCapture(captureRef, roomId, isRendering);
  // A preview that the viewer has paused waits for nothing.
  const hasPicture = isLoaded || !isRendering;
  useEffect(() => onStatusChange(hasPicture ? "shown" : "loading"), [onStatusChange, hasPicture]);

  const isFree = hostShared && !followShared;
  const explainGesture = () => {
    if (!sync.viewerProps.enableRotate) explainOnce("Only presenters can turn this scene");
    else if (hostShared && followShared) {
      explainOnce("Everybody sees this. Untick “Sync perspective mode” to look around alone.");
    }
  };
  return (
    <>
      {isRendering ? (
        <div
          className="contents"
          onPointerMove={({ buttons }: PointerEvent) => buttons !== 0 && explainGesture()}
          onWheel={explainGesture}
        >
          <MirisSceneViewer
            viewerKey={viewerKey}
            uuid={assetId}
            captureRef={captureRef}
            {...sync.viewerProps}
            // A headset shows only the scene, without what lies over it.
            enableVr={!isOverlaid}
            onAssetLoaded={() => setLoaded(true)}
            onAssetUnloaded={() => setLoaded(false)}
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
          isRendering && !isFree && "press-control",
          isRendering && !showOverlay && !isFree && "opacity-0",
        )}
        buttonClassName={isRendering && isFree && !showOverlay ? "hidden" : undefined}
        renderEnabled={isRendering}
        onToggleRender={() => setRendering(!isRendering)}
        showSyncToggle={hostShared && canControl}
        followShared={followShared}
        onFollowSharedChange={sync.setFollowShared}
        offText="Only you see this view"
        showReset={isRendering && (!hostShared || canControl || !followShared)}
        onReset={sync.resetPerspective}
      />
    </>
  );
}
