import { type ComponentType, useEffect, useState } from "react";
import { loadWhenReachable } from "../lib/loadWithRetries";
import { Spinner } from "../ui/Spinner";
import { MirisLazyLoadBoundary } from "./MirisLazyLoadBoundary";

interface LazyMirisViewerProps<Props> {
  /** Loads a component whose module has 3D code. */
  load: () => Promise<ComponentType<Props>>;
  props: Props;
  /** Called with null for a new attempt. */
  onFailure?: (error: unknown) => void;
}

/** Loads a 3D view when it is first shown. One that fails offers a retry, and leaves the rest of the page alone. */
export function LazyMirisViewer<Props extends object>({ onFailure, ...scene }: LazyMirisViewerProps<Props>) {
  return (
    <MirisLazyLoadBoundary onFailure={onFailure}>
      <LoadedScene {...scene} />
    </MirisLazyLoadBoundary>
  );
}

function LoadedScene<Props extends object>({ load, props }: LazyMirisViewerProps<Props>) {
  // `lazy` would hold the first frame back: React reveals suspended content at most every 300 ms.
  const [loaded, setLoaded] = useState<{ Scene: ComponentType<Props> } | { error: unknown }>();
  useEffect(() => {
    loadWhenReachable(load).then(
      (Scene) => setLoaded({ Scene }),
      (error: unknown) => setLoaded({ error }),
    );
  }, [load]);
  if (!loaded) {
    return (
      <div data-theme="dark" className="grid size-full place-items-center bg-stage text-ink">
        <Spinner size={48} />
      </div>
    );
  }
  if ("error" in loaded) throw loaded.error;
  return <loaded.Scene {...props} />;
}
