import { type ComponentType, useEffect, useState } from "react";
import { alreadyLoaded, loadWithRetries } from "../lib/loadWithRetries";
import { Spinner } from "./Spinner";

/**
 * Loads a part that the page can do without, once it is needed; `load` must keep its identity. A failure leaves the
 * rest of the page alone: the part is loaded again by itself, and at once when it is needed anew.
 */
export function useOnDemand<Module extends object>(load: () => Promise<Module>, isNeeded: boolean) {
  // A part that was loaded ahead is there in the first render.
  const [loaded, setLoaded] = useState(() => (isNeeded ? alreadyLoaded(load) : undefined));
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!isNeeded || loaded) return;
    return loadWithRetries(load, setLoaded, () => setFailed(true));
  }, [load, isNeeded, loaded]);
  return { loaded, hasFailed: hasFailed && !loaded };
}

/**
 * A component whose module is loaded when it is first shown. Unlike one made with `lazy` it can't take the page
 * away when that fails, and its first frame isn't held back: React reveals suspended content at most every 300 ms.
 */
export function onDemand<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
  Waiting?: ComponentType<{ hasFailed: boolean }>,
): ComponentType<Props> {
  return function OnDemand(props: Props) {
    const { loaded, hasFailed } = useOnDemand(load, true);
    if (loaded) return <loaded.default {...props} />;
    return Waiting ? <Waiting hasFailed={hasFailed} /> : null;
  };
}

/** Stands in place of a panel that is being loaded. */
export function PanelWaiting({ hasFailed }: { hasFailed: boolean }) {
  return (
    <div
      role="status"
      className="flex flex-col items-center gap-3 py-6 text-center text-body-sm text-ink-muted"
    >
      <Spinner size={24} aria-hidden={hasFailed} />
      {hasFailed && "This panel couldn't be loaded. Trying again…"}
    </div>
  );
}
