import { apiClient } from "./client";
import { bodyOf, getJson } from "./jsonRequests";
import { given, record } from "./readJson";

/** One person's own usage, in the personal workspace or as a member of an organisation. */
export interface PersonalUsage {
  gbReceivedByViewers: number;
  gbSentAsPublisher: number;
  minutesPublished: number;
  minutesWatchedByViewers: number;
}

export type ServerFileBufferMode = "s3" | "no_cache" | "never";
export type ServerScreenshareBufferMode = "buffer" | "never";

export interface BufferPreferences {
  fileBufferMode?: ServerFileBufferMode | null;
  appWindowBufferMode?: ServerScreenshareBufferMode | null;
}

const PREFERENCES = "/users/me/buffer-preferences";
const readPreferences = record<BufferPreferences>();

export const usersApi = {
  getUsage: (cycle = "current") => getJson("/users/usage", record<PersonalUsage>(), { params: { cycle } }),

  getUniqueViewers: (cycle = "current") =>
    getJson("/users/unique-viewers", record<{ total: number }>({ total: given }), { params: { cycle } }),

  getBufferPreferences: () => getJson(PREFERENCES, readPreferences),

  updateBufferPreferences: (changes: BufferPreferences) =>
    bodyOf(apiClient.patch(PREFERENCES, changes), readPreferences),
};
