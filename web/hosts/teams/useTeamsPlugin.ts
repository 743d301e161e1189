import { useEffect } from "react";
import { withTimeout } from "../../../src/shared/withTimeout";
import { tabStorage } from "../../platform/browserStorage";
import { detectPlatform, Platform } from "../../platform/platform";

const INIT_TIMEOUT_MS = 2000;
const RELOADED_KEY = "teams-grant-reloaded";

/** A reload gets a new grant. Once per tab: a grant that stays invalid would reload for ever. */
function handleShareFailure(error: unknown): void {
  const data = (error as { response?: { data?: { error?: { errorCode?: string } } } } | null)?.response?.data;
  if (data?.error?.errorCode !== "invalid_grant" || tabStorage.read(RELOADED_KEY)) {
    console.error("[TeamsPlugin] Failed to share to the stage:", error);
    return;
  }
  tabStorage.write(RELOADED_KEY, "true");
  window.location.reload();
}

async function startTeamsPlugin(signal: AbortSignal): Promise<void> {
  const { initializeTeams, isStageUnknown, readTeamsContext, shareToStage } = await import(
    "../../platform/teamsSdk"
  );
  await withTimeout(initializeTeams(), INIT_TIMEOUT_MS, () => new Error("SDK init timeout"));
  const context = await readTeamsContext().catch((error: unknown) => {
    console.error("[TeamsPlugin] Error getting context:", error);
  });
  // Sharing what is there already would load it anew for everybody.
  if (context?.frame !== "sidePanel" || signal.aborted || (await isStageUnknown())) return;
  await shareToStage(`https://${window.location.hostname}/teams`).catch(handleShareFailure);
}

/** For a page outside the Teams layout: in Teams' side panel, it puts the app on the stage. */
export function useTeamsPlugin(): { isTeamsPlugin: boolean } {
  const isTeamsPlugin = detectPlatform() === Platform.TEAMS;
  useEffect(() => {
    if (!isTeamsPlugin) return;
    const mounted = new AbortController();
    startTeamsPlugin(mounted.signal).catch((error: unknown) =>
      console.error("[TeamsPlugin] Failed to initialize Teams SDK:", error),
    );
    return () => mounted.abort();
  }, [isTeamsPlugin]);
  return { isTeamsPlugin };
}
