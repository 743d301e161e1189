const RECHECK_MS = 5_000;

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
      if (pending !== null) return;
      const deployed = await options.fetchDeployedBuildId();
      if (deployed && deployed !== options.ownBuildId) declare(deployed);
    },
    stop: () => clearInterval(recheck),
  };
}
