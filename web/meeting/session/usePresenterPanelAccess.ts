import { useWorkspaces } from "../../account/workspaceQueries";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { useAtomValue } from "../../stores/sharedStore";
import { useMeetingIdentity } from "./useMeetingIdentity";

/** Whether this participant may present from the meeting. Only then is the workspace list fetched. */
export function usePresenterPanelAccess() {
  const { isGuest } = useMeetingIdentity();
  const canShowPanel = useAtomValue(meetingPermissionsAtom).canPresent && !isGuest;
  useWorkspaces(canShowPanel);
  return { canShowPanel };
}
