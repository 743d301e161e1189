import type { MeetingsWithRoles } from "../../streaming/store/streamingState";

/** What a presenter without a meeting can do about it. */
export function connectionHint(isPublishing: boolean, meetings: MeetingsWithRoles | null): string {
  if (!isPublishing) return "Open Zoom/Teams/Meet and connect to a meeting";
  if (!meetings || meetings.length === 0) return "You are not in any active meetings";
  const mayStream = meetings.some(({ permissionRole }) => permissionRole && permissionRole !== "viewer");
  return mayStream
    ? "Open a conferencing app to connect"
    : "You do not have permission to stream in any active meetings";
}
