import { apiClient } from "./client";
import type { BufferPreferences, PersonalUsage } from "./types";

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
