import { type ComponentType, lazy, Suspense, useState } from "react";
import { loadExpendable } from "../platform/missingModules";
import { Spinner } from "../ui/Spinner";
import { MirisLazyLoadBoundary } from "./MirisLazyLoadBoundary";

interface LazySceneProps<Props> {
  /** Loads a component whose module has 3D code. */
  load: () => Promise<ComponentType<Props>>;
  props: Props;
}

/** Loads a 3D view when it is first shown. One that fails offers a retry, and leaves the rest of the page alone. */
export function LazyScene<Props extends object>(scene: LazySceneProps<Props>) {
  return (
    <MirisLazyLoadBoundary>
      <LoadedScene {...scene} />
    </MirisLazyLoadBoundary>
  );
}

function LoadedScene<Props extends object>({ load, props }: LazySceneProps<Props>) {
  // React keeps a failure for good: a retry needs a new lazy component.
  const [Scene] = useState(() =>
    lazy(async () => ({ default: (await loadExpendable(load)) as ComponentType<object> })),
  );
  return (
    <Suspense
      fallback={
        <div data-theme="dark" className="grid size-full place-items-center bg-stage text-ink">
          <Spinner size={48} />
        </div>
      }
    >
      <Scene {...props} />
    </Suspense>
  );
}
