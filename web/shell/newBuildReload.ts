/** A missing page module indicates a new deployment without naming it. */
export const CHUNK_MISSING = "chunk-missing";

const RECHECK_MS = 5_000;

export interface NewBuildReloadOptions<Blocker extends string> {
  ownBuildId: string;
  fetchDeployedBuildId: () => Promise<string | null>;
  blocker: () => Blocker | null;
  hasReloadedFor: (buildId: string) => boolean;
  reload: (buildId: string, isAutomatic: boolean) => void;
  onDeferred: (buildId: string, blocker: Blocker) => void;
  offerReload: (onAccept: () => void) => void;
}

/** Moves the page to a newly deployed build: at once when idle, later when busy, and only once by itself. */
export function createNewBuildReload<Blocker extends string>(options: NewBuildReloadOptions<Blocker>) {
  let pending: string | null = null;
  let recheck: ReturnType<typeof setInterval> | undefined;

  function declare(buildId: string): void {
    if (pending !== null) return;
    pending = buildId;
    const offer = () => options.offerReload(() => options.reload(buildId, false));
    if (options.hasReloadedFor(buildId)) {
      offer();
      return;
    }
    const blocker = options.blocker();
    if (blocker === null) {
      options.reload(buildId, true);
      return;
    }
    options.onDeferred(buildId, blocker);
    offer();
    recheck = setInterval(() => {
      if (options.blocker() !== null) return;
      clearInterval(recheck);
      options.reload(buildId, true);
    }, RECHECK_MS);
  }

  return {
    declare,
    async check(): Promise<void> {
      if (pending !== null) return;
      const deployed = await options.fetchDeployedBuildId();
      if (deployed && deployed !== options.ownBuildId) declare(deployed);
    },
    stop: () => clearInterval(recheck),
  };
}
