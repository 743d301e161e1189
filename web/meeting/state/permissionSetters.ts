import {
  type MeetingPermissions,
  type MeetingRole,
  meetingPermissionsAtom,
  meetingRoleAtom,
  NO_MEETING_PERMISSIONS,
} from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { provideSignOutCleaner } from "../../stores/signOutCleaners";

export const permissionSetters = {
  setRole: (role: MeetingRole) => sharedStore.set(meetingRoleAtom, role),
  setPermissions: (permissions: MeetingPermissions) => sharedStore.set(meetingPermissionsAtom, permissions),
  clearPermissions() {
    sharedStore.set(meetingRoleAtom, "viewer");
    sharedStore.set(meetingPermissionsAtom, NO_MEETING_PERMISSIONS);
  },
} as const;

provideSignOutCleaner("permissions", permissionSetters.clearPermissions);

export const usePermissionSetters = () => permissionSetters;
