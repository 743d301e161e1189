import type { StreamEntry } from "../../realtime/events/streams";
import type { ParticipantRecord } from "../participants/participantsState";

const RECORD_LIFE_MS = 30_000;

export const publisherRecord = (entry: StreamEntry): ParticipantRecord => ({
  id: entry.userId,
  name: entry.userName,
  email: entry.userEmail ?? null,
  type: "publisher",
  servers: entry.servers,
  region: entry.servers?.[0]?.region ?? "unknown",
  expiresAt: Date.now() + RECORD_LIFE_MS,
  permissionRole: entry.permissionRole,
  streamType: entry.streamType,
});
