import type { AudienceEntry, PermissionConfig } from "../../../api/meetingApi";
import { matchesSearch } from "../../../lib/matchesSearch";
import { DeviceType } from "../../../platform/platform";
import type { ViewerEntry } from "../../../realtime/events/streams";
import type { StageNoticeKind } from "../../../stores/meetingRoomState";
import { StreamMode } from "../../../stores/vocabulary";
import { regionDisplayName } from "../../../webrtc/janusRegion";
import type { ParticipantRecord, ParticipantTotals } from "../participantsState";

export type PermissionAudience = "everyone" | "admins" | "none";

/** The meeting-wide permission, unless overridden for an individual participant. */
export interface Audiences {
  present: PermissionAudience;
  pin: PermissionAudience;
  draw: PermissionAudience;
}

export const ADMINS_ONLY: Audiences = { present: "admins", pin: "admins", draw: "admins" };

function audienceFromList(list: readonly AudienceEntry[] = ["admins"]): PermissionAudience {
  if (list.includes("no-one")) return "none";
  return (["everyone", "admins"] as const).find((audience) => list.includes(audience)) ?? "none";
}

export const audienceToList = (audience: PermissionAudience): AudienceEntry[] => [
  audience === "none" ? "no-one" : audience,
];

export const audiencesFromConfig = (config: PermissionConfig): Audiences => ({
  present: audienceFromList(config.presentAudience),
  pin: audienceFromList(config.pinAudience),
  draw: audienceFromList(config.drawAudience),
});

export const audiencesToConfig = ({ present, pin, draw }: Audiences) => ({
  pinAudience: audienceToList(pin),
  drawAudience: audienceToList(draw),
  presentAudience: audienceToList(present),
});

/** What a row shows, in plain values: it renders again only when one of them changes. */
export interface ParticipantRow {
  id: string;
  name: string;
  isGuest: boolean;
  isAdmin: boolean;
  canPresent: boolean;
  canDraw: boolean;
  canPinStream: boolean;
  isOnPhone: boolean;
  /** Where from and on what, such as "Paris · macOS". */
  details: string;
}

export function participantRow(participant: ParticipantRecord): ParticipantRow {
  const {
    id,
    name,
    isGuest,
    permissionRole,
    canPresent,
    canDraw,
    canPinStream,
    deviceType,
    operatingSystem,
  } = participant;
  return {
    id,
    name: name ?? "",
    isGuest: isGuest === true,
    isAdmin: permissionRole === "admin",
    canPresent: canPresent === true,
    canDraw: canDraw === true,
    canPinStream: canPinStream === true,
    isOnPhone: deviceType === DeviceType.MOBILE,
    details: [locationLabel(participant), operatingSystem].filter(Boolean).join(" · "),
  };
}

/** Presenters are where their media servers are; a stored file is served from everywhere. */
function locationLabel({ servers, region, streamType }: ParticipantRecord): string | undefined {
  const regions = new Set(servers?.flatMap((server) => server.region ?? []));
  if (regions.size === 0) return region ? regionDisplayName(region) : undefined;
  if (streamType === StreamMode.DAM) return "Global";
  return [...regions].map(regionDisplayName).join(", ");
}

const NOTICE_TEXTS: Record<StageNoticeKind, string> = {
  "sign-in": "Is asked to sign in to watch",
  "other-browser": "Is asked to watch in another browser",
  "other-device": "Is asked to watch on another device",
  "try-again": "Is asked to try again",
  "check-connection": "Is asked to check the connection",
  "slow-connection": "Connection too slow for this film",
};

/** What somebody reads in place of the video. */
export function noticeText({ state, issues }: Pick<ViewerEntry, "state" | "issues">): string | undefined {
  if (state === "playing") return undefined;
  const kind = issues?.find((issue): issue is StageNoticeKind => Object.hasOwn(NOTICE_TEXTS, issue));
  if (kind) return NOTICE_TEXTS[kind];
  return state === "blocked" ? "Reads a notice in place of the video" : undefined;
}

interface ViewerFacts {
  search: string;
  /** The loaded viewers that match the search. */
  loaded: readonly ParticipantRecord[];
  searchTotal: ParticipantTotals["searchViewer"];
  notConnected: readonly (readonly [ParticipantRecord, unknown])[];
  connectedViewerCount: number;
}

/** Splits participants into "Viewers" and "Not connected", and counts all viewers. */
export function viewerSections({
  search,
  loaded,
  searchTotal,
  notConnected,
  connectedViewerCount,
}: ViewerFacts) {
  const text = search.trim();
  const lost = notConnected.map(([record]) => record).filter(({ name }) => matchesSearch(name, text));
  const lostIds = new Set(lost.map(({ id }) => id));
  const viewers = loaded.filter(({ id }) => !lostIds.has(id));
  let viewerCount = viewers.length;
  if (!text) viewerCount = connectedViewerCount;
  else if (searchTotal.search === text) viewerCount = Math.max(0, searchTotal.count - lost.length);
  return { viewers, viewerCount, notConnected: lost };
}
