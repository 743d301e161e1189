import { StreamMode } from "../../../stores/vocabulary";
import { regionDisplayName } from "../../../webrtc/janusRegion";
import type { ParticipantRecord } from "../participantsState";

/** What a row shows, in plain values: it renders again only when one of them changes. */
export interface ParticipantRow {
  id: string;
  name: string;
  isGuest: boolean;
  isAdmin: boolean;
  canPresent: boolean;
  canDraw: boolean;
  canPinStream: boolean;
  /** Where from and on what, such as "Paris · macOS". */
  details: string;
}

export function participantRow(participant: ParticipantRecord): ParticipantRow {
  const { id, name, isGuest, permissionRole, canPresent, canDraw, canPinStream, operatingSystem } =
    participant;
  return {
    id,
    name: name ?? "",
    isGuest: isGuest === true,
    isAdmin: permissionRole === "admin",
    canPresent: canPresent === true,
    canDraw: canDraw === true,
    canPinStream: canPinStream === true,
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
