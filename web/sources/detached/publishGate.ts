import type { SecuritySyncState } from "../../policy/useWorkspaceSecuritySync";

/** By then the meeting has told the presenter that the share didn't start. */
export const DETACHED_PUBLISH_TIMEOUT_MS = 20_000;

export interface PublishGateDeps {
  hasCapture: () => boolean;
  /** Does nothing for a capture that is already on its way. */
  publish: () => Promise<void>;
  onFailure: (error: unknown) => void;
  /** Tells the meeting that the share cannot start, as its protection is unknown. */
  refuse: () => void;
}

/** Publishes a capture only when it is known how the share must be protected. */
export function createPublishGate(deps: PublishGateDeps) {
  let security: SecuritySyncState = "idle";
  let isWanted = false;
  let hasRefused = false;
  let lapse: ReturnType<typeof setTimeout> | undefined;

  const cancel = () => {
    isWanted = false;
  };

  function proceed(): void {
    if (!isWanted) return;
    if (security === "synced" || security === "unscoped") {
      isWanted = false;
      if (deps.hasCapture()) deps.publish().catch(deps.onFailure);
    } else if (security === "failed") {
      isWanted = false;
      if (!hasRefused) deps.refuse();
      hasRefused = true;
    }
  }

  return {
    request(): void {
      if (!deps.hasCapture()) return;
      isWanted = true;
      clearTimeout(lapse);
      lapse = setTimeout(cancel, DETACHED_PUBLISH_TIMEOUT_MS);
      proceed();
    },
    setSecurity(state: SecuritySyncState): void {
      security = state;
      proceed();
    },
    /** A request that still waits for the protection settings must not publish what is picked after it. */
    cancel,
  };
}
