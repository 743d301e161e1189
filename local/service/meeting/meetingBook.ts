import type { Connection } from "../channel/eventChannel";
import type { JsonTables } from "../core/jsonTables";
import {
  type MeetingRules,
  NEW_MEETING_RULES,
  type PersonalPermissions,
  permissionsOf,
  withAudiences,
  withPersonal,
} from "./permissions";

/** What each meeting's people may do there; kept, so that a meeting's admin is one again tomorrow. */
export function openMeetingBook(tables: JsonTables) {
  const table = tables.table<MeetingRules>("meetings");
  const rulesOf = (meetingId: string) => table.get(meetingId) ?? NEW_MEETING_RULES;
  const permissions = (meetingId: string, person: { id: string; isGuest: boolean }) =>
    permissionsOf(rulesOf(meetingId), person);

  return {
    /** The first person with an account who opens a meeting is its admin, unless they were given a role before. */
    enter(meetingId: string, { id, isGuest }: { id: string; isGuest: boolean }) {
      const rules = rulesOf(meetingId);
      const hasAdmin = Object.values(rules.people).some((one) => one.permissionRole === "admin");
      if (isGuest || hasAdmin || rules.people[id]?.permissionRole) return;
      table.set(meetingId, withPersonal(rules, id, { permissionRole: "admin" }));
    },
    permissions,
    /** What a page's person may do in the meeting that it shows. */
    rightsOf: ({ caller: { id, kind }, query }: Connection) =>
      permissions(query.meetingId ?? "", { id, isGuest: kind === "guest" }),
    audiences: (meetingId: string) => rulesOf(meetingId).audiences,
    changePerson: (meetingId: string, id: string, change: PersonalPermissions) =>
      table.set(meetingId, withPersonal(rulesOf(meetingId), id, change)),
    changeAudiences: (meetingId: string, audiences: MeetingRules["audiences"]) =>
      table.set(meetingId, withAudiences(rulesOf(meetingId), audiences)),
  };
}

export type MeetingBook = ReturnType<typeof openMeetingBook>;
