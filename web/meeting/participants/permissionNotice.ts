import type { MeetingPermissions } from "../../stores/meetingRoomState";

const WORDS: readonly [keyof MeetingPermissions, string][] = [
  ["canPresent", "present"],
  ["canPinStream", "pin"],
  ["canDraw", "draw"],
];

export interface OwnRights extends MeetingPermissions {
  role: string;
}

function joinWords(words: readonly string[]): string {
  const last = words.at(-1) ?? "";
  return words.length > 1 ? `${words.slice(0, -1).join(", ")} and ${last}` : last;
}

/** The notice for a participant whose permissions were changed by others; null when there is none. */
export function permissionNotice(before: OwnRights, now: OwnRights): string | null {
  const words = (wanted: boolean) =>
    joinWords(WORDS.filter(([key]) => now[key] === wanted && before[key] !== wanted).map(([, word]) => word));
  const gained = words(true);
  const lost = words(false);
  const lines = [
    before.role === "admin" && now.role === "viewer" && "You have been changed to viewer",
    gained && `You can now ${gained}`,
    lost && `${lost.charAt(0).toUpperCase()}${lost.slice(1)} permission revoked`,
  ].filter(Boolean);
  return lines.length > 0 ? lines.join(". ") : null;
}
