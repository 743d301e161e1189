import type { MeetingPermissions, MeetingRole } from "../../stores/meetingRoomState";
import { permissionSetters } from "../state/permissionSetters";
import type { ParticipantRecord } from "./participantsState";

type GivenPermissions = Pick<ParticipantRecord, "permissionRole" | keyof MeetingPermissions>;

const isRole = (role: unknown): role is MeetingRole => role === "admin" || role === "viewer";

export const permissionsGranted = (given: GivenPermissions): MeetingPermissions => ({
  canPinStream: given.canPinStream === true,
  canDraw: given.canDraw === true,
  canPresent: given.canPresent === true,
});

/** The participant's own entry, wherever the service sends it, says what they may do from now on. */
export function adoptOwnPermissions(given: GivenPermissions): void {
  if (isRole(given.permissionRole)) permissionSetters.setRole(given.permissionRole);
  permissionSetters.setPermissions(permissionsGranted(given));
}
