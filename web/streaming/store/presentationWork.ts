import { type PresentationWork, workAtom } from "../../stores/activityState";
import { isPresentingAtom } from "../../stores/presentation";
import type { SelectedSource } from "../../stores/selectedSource";
import { type Atom, isTrueWithin, sharedStore } from "../../stores/sharedStore";

/** An engine that never reports the expected state must not leave the button waiting. */
const REPORT_LIMIT_MS = 7_000;

/** A start, switch or stop that is under way. Each ends only itself. */
export interface Work {
  readonly id: symbol;
  /** False once it has ended, or a later stop or switch has called it off. */
  isCurrent(): boolean;
  /** Notes what viewers are about to see; null for what was never selected here. */
  take(source: SelectedSource | null): void;
  end(): void;
  /** Ends it as soon as the engine has reported the outcome, or hasn't for some seconds. */
  endOnceReported(isReported: Atom<boolean>): Promise<void>;
}

/** The engine reports its outcome by itself, so the button waits for that only for a limited time. */
export function beginWork(phase: PresentationWork["phase"], { isOfEngine = false } = {}): Work {
  const id = Symbol(phase);
  const change = (patch: Partial<PresentationWork>) =>
    sharedStore.set(workAtom, (all) => all.map((one) => (one.id === id ? { ...one, ...patch } : one)));
  const limit = isOfEngine ? setTimeout(change, REPORT_LIMIT_MS, { isOverdue: true }) : undefined;
  const end = () => {
    clearTimeout(limit);
    sharedStore.set(workAtom, (all) => all.filter((one) => one.id !== id));
  };
  sharedStore.set(workAtom, (all) => [...all, { id, phase }]);
  return {
    id,
    isCurrent: () => sharedStore.get(workAtom).some((one) => one.id === id),
    take: (source) => change({ source }),
    end,
    async endOnceReported(isReported) {
      if (!sharedStore.get(isReported)) await isTrueWithin(isReported, REPORT_LIMIT_MS);
      end();
    },
  };
}

/** Begun by `setIsLoading`, which also ends it. What a pipeline does shows by itself. */
let loading: { direction: PresentationWork["phase"]; work: Work } | undefined;

export function setIsLoading(isLoading: boolean, direction?: PresentationWork["phase"]): void {
  loading?.work.end();
  loading = undefined;
  if (!isLoading) return;
  direction ??= sharedStore.get(isPresentingAtom) ? "stopping" : "starting";
  loading = { direction, work: beginWork(direction) };
}

export function clearLoadingIfDirection(direction: PresentationWork["phase"]): void {
  if (loading?.direction === direction) setIsLoading(false);
}

/** What was about to go live won't. `kept` is the switch that ends the former presentation itself. */
export function callOffChanges(kept?: Work): void {
  sharedStore.set(workAtom, (all) => all.filter(({ id, phase }) => phase === "stopping" || id === kept?.id));
}
