import { apiClient } from "./client";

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

export const usersApi = {
  async getUsage(cycle = "current"): Promise<PersonalUsage> {
    return (await apiClient.get<PersonalUsage>("/users/usage", { params: { cycle } })).data;
  },

  async getUniqueViewers(cycle = "current"): Promise<{ total: number }> {
    return (await apiClient.get<{ total: number }>("/users/unique-viewers", { params: { cycle } })).data;
  },

  async getBufferPreferences(): Promise<BufferPreferences> {
    return (await apiClient.get<BufferPreferences>("/users/me/buffer-preferences")).data;
  },

  async updateBufferPreferences(changes: BufferPreferences): Promise<BufferPreferences> {
    return (await apiClient.patch<BufferPreferences>("/users/me/buffer-preferences", changes)).data;
  },
};
