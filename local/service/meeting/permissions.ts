import type { AudienceEntry, ParticipantPermissions, PermissionConfig } from "../../../web/api/meetingApi";

export type PermissionFlag = "canPresent" | "canPinStream" | "canDraw";

/** What was decided about one person; what is absent follows the meeting's audiences. */
export type PersonalPermissions = Partial<Record<PermissionFlag, boolean>> & {
  permissionRole?: "admin" | "viewer";
};

export interface MeetingRules {
  audiences: Required<PermissionConfig>;
  people: Record<string, PersonalPermissions>;
}

export const NEW_MEETING_RULES: MeetingRules = {
  audiences: { pinAudience: ["admins"], drawAudience: ["admins"], presentAudience: ["admins"] },
  people: {},
};

const AUDIENCE_OF = {
  canPresent: "presentAudience",
  canPinStream: "pinAudience",
  canDraw: "drawAudience",
} as const satisfies Record<PermissionFlag, keyof MeetingRules["audiences"]>;

export const PERMISSION_FLAGS = Object.keys(AUDIENCE_OF) as PermissionFlag[];

/** Guests may be allowed to pin and draw, never to present or to administer. */
export function permissionsOf(
  rules: MeetingRules,
  { id, isGuest }: { id: string; isGuest: boolean },
): ParticipantPermissions & { permissionRole: "admin" | "viewer" } {
  const personal = rules.people[id] ?? {};
  const isAdmin = !isGuest && personal.permissionRole === "admin";
  const may = (flag: PermissionFlag) => {
    if (isGuest && flag === "canPresent") return false;
    const audience: AudienceEntry[] = rules.audiences[AUDIENCE_OF[flag]];
    if (audience.includes("no-one")) return personal[flag] === true;
    return isAdmin || (personal[flag] ?? audience.includes("everyone"));
  };
  return {
    permissionRole: isAdmin ? "admin" : "viewer",
    canPinStream: may("canPinStream"),
    canDraw: may("canDraw"),
    canPresent: may("canPresent"),
  };
}

export function withPersonal(rules: MeetingRules, id: string, change: PersonalPermissions): MeetingRules {
  return { ...rules, people: { ...rules.people, [id]: { ...rules.people[id], ...change } } };
}

/** A new audience holds for everybody: what was decided about single people before ends with the old one. */
export function withAudiences(rules: MeetingRules, audiences: MeetingRules["audiences"]): MeetingRules {
  const changed = PERMISSION_FLAGS.filter(
    (flag) => String(audiences[AUDIENCE_OF[flag]]) !== String(rules.audiences[AUDIENCE_OF[flag]]),
  );
  const people = Object.entries(rules.people).map(([id, personal]) => {
    const kept = Object.entries(personal).filter(([name]) => !changed.includes(name as PermissionFlag));
    return [id, Object.fromEntries(kept)];
  });
  return { audiences, people: Object.fromEntries(people) };
}
