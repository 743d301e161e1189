import { useEffect } from "react";
import { isServerClockSynced, serverNow } from "../../playback/sync/serverClock";
import { localFileRecordsAtom } from "../../stores/localFiles";
import { useAtomValue } from "../../stores/sharedStore";
import { DamType } from "../../stores/vocabulary";
import { currentOrganizationIdAtom, isWorkspaceKnownAtom } from "../../stores/workspaceState";
import { forgetLocalFiles, loadLocalFiles, refreshLocalFiles, sweepExpiredFiles } from "./storedLocalFiles";
import { useDAMFileSelection } from "./useDAMFileSelection";
import { useDamSocketMessages } from "./useDamSocketMessages";

const SWEEP_INTERVAL_MS = 10_000;

const isLocal = (damType: string | null | undefined) => !damType || damType === DamType.LOCAL;

/** Keeps the list of the user's uploads fresh, and lets them expire. Mounted once by a page that presents. */
export function usePreparedLocalFilesSeed(): void {
  const isWorkspaceKnown = useAtomValue(isWorkspaceKnownAtom);
  const organizationId = useAtomValue(currentOrganizationIdAtom);
  const files = useAtomValue(localFileRecordsAtom);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each workspace has a list of its own.
  useEffect(() => forgetLocalFiles, [organizationId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same.
  useEffect(() => {
    if (isWorkspaceKnown) void loadLocalFiles();
  }, [isWorkspaceKnown, organizationId]);

  useEffect(() => {
    if (files.length === 0) return;
    const sweep = () => {
      // By this computer's clock, if that is a day ahead, every fresh upload would be deleted.
      if (isServerClockSynced()) void sweepExpiredFiles(serverNow());
    };
    sweep();
    const timer = setInterval(sweep, SWEEP_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [files]);

  const { handleFileRemove } = useDAMFileSelection({ damType: DamType.LOCAL });
  useDamSocketMessages({
    onSocketReconnect: () => void refreshLocalFiles(),
    onPrepareComplete({ damType }) {
      if (isLocal(damType)) void refreshLocalFiles();
    },
    onFileRemoved({ damType, assetId }) {
      if (!isLocal(damType)) return;
      handleFileRemove({ id: assetId });
      void refreshLocalFiles();
    },
  });
}
