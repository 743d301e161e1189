/*
 * Lets signed-in users read and change their own buffer preferences, stored by user id. Someone
 * who has saved nothing gets null for both modes.
 */
import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import type { Service } from "../service";

/**
 * A key that is left out keeps its stored value, while null overwrites it. Unknown keys are
 * refused.
 */
const PreferencesInput = z
  .strictObject({
    fileBufferMode: z.enum(["s3", "no_cache", "never"]).nullable(),
    appWindowBufferMode: z.enum(["buffer", "never"]).nullable(),
  })
  .partial();

export function preferenceRoutes(app: FastifyInstance, { sessions, bufferPreferences }: Service) {
  const of = (userId: string) =>
    bufferPreferences.get(userId) ?? { fileBufferMode: null, appWindowBufferMode: null };

  app.get("/api/v1/users/me/buffer-preferences", async (request) => of(requireUser(sessions, request).id));

  app.patch("/api/v1/users/me/buffer-preferences", async (request) => {
    const { id } = requireUser(sessions, request);
    // Stored "s3" and null, patched with just appWindowBufferMode "never", give "s3" and "never".
    const changed = { ...of(id), ...readInput(PreferencesInput, request.body) };
    bufferPreferences.set(id, changed);
    return changed;
  });
}
