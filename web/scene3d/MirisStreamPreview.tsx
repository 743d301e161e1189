import { useEffect, useRef, useState } from "react";
import { streamEvents } from "../realtime/events/streams";
import { hear } from "../realtime/hear";
import { getSocket } from "../realtime/socket";
import { presentedSourceAtom } from "../stores/presentation";
import { useAtomValue } from "../stores/sharedStore";
import { SourceType } from "../stores/vocabulary";
import { refineSource } from "../streaming/sources";
import { mergeClassNames } from "../ui/mergeClassNames";
import { Spinner } from "../ui/Spinner";
import { toast } from "../ui/toast";
import { MirisPreviewControls } from "./MirisPreviewControls";
import { MirisSceneViewer } from "./MirisSceneViewer";
import { isDistance } from "./orientationRegistry";
import { ScenePaused } from "./ScenePaused";
import { SYNC_FAILURE, useMirisOrientationSync } from "./useMirisOrientationSync";

/** After that, a switch of the shared perspective counts without the service's confirmation. */
const SHARED_CONTROL_CONFIRM_TIMEOUT_MS = 5000;
const SWITCH_CONTEXT = "shared-orientation-control";
/** Of the distance, for one press on "Zoom out". */
const ZOOM_STEP = 1.25;

export interface SceneControls {
  onResetView(): void;
  onZoomIn(): void;
  onZoomOut(): void;
}

export interface MirisStreamPreviewProps {
  viewerKey: string;
  assetId: string;
  /** The room of the presentation; another one needs another `key`. */
  roomId: string | null;
  /** For buttons elsewhere; null while there is no scene to move. */
  onControlsChange?: (controls: SceneControls | null) => void;
  className?: string;
}

const setSharedControl = (isShared: boolean): void =>
  refineSource(({ type }) => type === SourceType.Miris, { mirisSharedOrientationControl: isShared });

/** The presenter's own view of the scene that they present. It is always in control. */
export function MirisStreamPreview({
  viewerKey,
  assetId,
  roomId,
  onControlsChange,
  className,
}: MirisStreamPreviewProps) {
  const source = useAtomValue(presentedSourceAtom);
  const isShared = source?.mirisSharedOrientationControl === true;
  const [isRendering, setRendering] = useState(true);
  const [isLoaded, setLoaded] = useState(false);
  const pending = useRef<{ isShared: boolean; timer: ReturnType<typeof setTimeout> } | null>(null);
  const settle = () => {
    clearTimeout(pending.current?.timer);
    pending.current = null;
  };

  const sync = useMirisOrientationSync(
    roomId,
    { assetId, sharedOrientationControl: isShared },
    {
      allowControl: true,
      onError(_message, context) {
        const refused = pending.current;
        if (context !== SWITCH_CONTEXT || !refused) return;
        settle();
        setSharedControl(!refused.isShared);
      },
    },
  );

  const { resetPerspective, zoomBy } = sync;
  useEffect(() => {
    if (!isLoaded || !onControlsChange) return;
    onControlsChange({
      onResetView: resetPerspective,
      onZoomIn: () => zoomBy(1 / ZOOM_STEP),
      onZoomOut: () => zoomBy(ZOOM_STEP),
    });
    return () => onControlsChange(null);
  }, [isLoaded, resetPerspective, zoomBy, onControlsChange]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: `settle` only uses a ref
  useEffect(
    () =>
      hear(streamEvents, {
        "miris-shared-orientation-control": (change) => {
          const isAwaited = change.sharedOrientationControl === pending.current?.isShared;
          if (change.roomId === roomId && isAwaited) settle();
        },
      }),
    [roomId],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above
  useEffect(() => settle, []);

  function switchShared(next: boolean): void {
    const connection = getSocket();
    if (!roomId || !connection) {
      const reason = roomId ? "Not connected to the meeting" : "Miris stream is not connected yet";
      toast.error(SYNC_FAILURE.title, reason, { group: SYNC_FAILURE.group });
      return;
    }
    settle();
    pending.current = { isShared: next, timer: setTimeout(settle, SHARED_CONTROL_CONFIRM_TIMEOUT_MS) };
    const { lastOrientation: orientation, lastCameraDistance: distance } = sync;
    // At once: the box and the view don't wait for the service.
    setSharedControl(next);
    connection.emit("miris-shared-orientation-control", {
      roomId,
      sharedOrientationControl: next,
      ...(next && orientation && { orientation }),
      ...(next && isDistance(distance) && { cameraDistance: distance }),
    });
  }

  return (
    <div className={mergeClassNames("group/preview relative size-full", className)}>
      {isRendering ? (
        <>
          <MirisSceneViewer
            viewerKey={viewerKey}
            uuid={assetId}
            {...sync.viewerProps}
            onAssetLoaded={() => setLoaded(true)}
            onAssetUnloaded={() => setLoaded(false)}
          />
          {!isLoaded && (
            <div
              data-theme="dark"
              className="pointer-events-none absolute inset-0 grid place-items-center text-ink"
            >
              <Spinner size={48} />
            </div>
          )}
        </>
      ) : (
        <ScenePaused
          title="Asset loaded"
          text="Desktop preview paused. Return to Zoom, Teams, or Meet to view the 3D scene."
        />
      )}
      <MirisPreviewControls
        // In a preview this small they would hide the scene.
        className={mergeClassNames(
          "top-2 right-2",
          isRendering &&
            isShared &&
            "opacity-0 transition-opacity group-hover/preview:opacity-100 has-focus-visible:opacity-100 any-pointer-coarse:opacity-100",
        )}
        buttonClassName={mergeClassNames(
          isRendering &&
            !isShared &&
            "hidden group-hover/preview:inline-flex group-has-focus-visible/preview:inline-flex any-pointer-coarse:inline-flex",
        )}
        previewName="desktop preview"
        renderEnabled={isRendering}
        onToggleRender={() => setRendering(!isRendering)}
        showSyncToggle
        followShared={isShared}
        onFollowSharedChange={switchShared}
        syncHint="When enabled, presenters share model rotation and 2D zoom for everyone watching this stream."
        offText="Viewers don't follow you"
        showReset
        onReset={sync.resetPerspective}
        isResetDisabled={!isRendering}
      />
    </div>
  );
}
