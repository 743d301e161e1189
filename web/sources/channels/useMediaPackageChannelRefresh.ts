import { useEffect } from "react";
import { syncMediaPackageChannels } from "../../ingest/channel/queue/mediaPackageQueue";
import { fileEvents } from "../../realtime/events/files";
import { hear } from "../../realtime/hear";
import { activeDamAssetIdAtom } from "../../stores/activityState";
import { ownPresentationAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { currentOrganizationIdAtom, isWorkspaceKnownAtom } from "../../stores/workspaceState";
import { useDamSocketMessages } from "../files/useDamSocketMessages";

const sync = () => void syncMediaPackageChannels({ force: true });

/** Keeps the list of channels in step with the service. */
export function useMediaPackageChannelRefresh(isWanted: boolean): void {
  // The channels of no workspace lack the one that is presented, which would end as if it had been removed.
  const enabled = useAtomValue(isWorkspaceKnownAtom) && isWanted;
  const organizationId = useAtomValue(currentOrganizationIdAtom);

  const presentedId = useAtomValue(activeDamAssetIdAtom);
  const ownPresentedId = useAtomValue(ownPresentationAtom)?.assetId;

  // biome-ignore lint/correctness/useExhaustiveDependencies: another organisation has other channels, a presentation that is resumed after a reload may have lost its ingest, and the end of one frees what its page has left behind.
  useEffect(() => {
    if (enabled) sync();
  }, [enabled, organizationId, presentedId, ownPresentedId]);

  useEffect(() => {
    if (enabled) return hear(fileEvents, { "mp-channels-changed": sync });
  }, [enabled]);
  useDamSocketMessages({
    onSocketReconnect() {
      if (enabled) sync();
    },
  });
}
