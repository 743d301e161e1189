const RECHECK_MS = 5_000;
/** Stands for a newer build where only a missing module tells of it. */
const MISSING_MODULE_BUILD = "chunk-missing";
/** Between two checks. One missing part is reported several times; a blocked analytics script once. */
const TOLERATED_MISSES = 2;

export interface NewBuildReloadOptions<Blocker extends string> {
  ownBuildId: string;
  /** Null while the service can't be reached, or can't say. */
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
  let misses = 0;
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
    recheck = setInterval(() => void reloadWhenFree(buildId), RECHECK_MS);
  }

  async function reloadWhenFree(buildId: string): Promise<void> {
    if (options.blocker() !== null) return;
    // Without the service, a reload swaps a working page for an error page.
    const isReachable = (await options.fetchDeployedBuildId()) !== null;
    if (!isReachable || options.blocker() !== null) return;
    clearInterval(recheck);
    options.reload(buildId, true);
  }

  return {
    async check(): Promise<void> {
      misses = 0;
      if (pending !== null) return;
      const deployed = await options.fetchDeployedBuildId();
      if (deployed && deployed !== options.ownBuildId) declare(deployed);
    },
    /** A deployment takes the former build's modules away, but they are missing during an outage, too. */
    async checkMissing(): Promise<void> {
      const deployed = await options.fetchDeployedBuildId();
      if (deployed !== options.ownBuildId) {
        if (deployed) declare(deployed);
        return;
      }
      misses += 1;
      if (misses <= TOLERATED_MISSES || options.blocker() !== null) return;
      // Nobody is told of a new version: there may be none.
      if (!options.hasReloadedFor(MISSING_MODULE_BUILD)) options.reload(MISSING_MODULE_BUILD, true);
    },
    stop: () => clearInterval(recheck),
  };
}
