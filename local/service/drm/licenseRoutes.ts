import type { FastifyInstance } from "fastify";
import { z } from "zod";
import { requireCaller } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import type { Caller } from "../people/sessions";
import type { Service } from "../service";
import { LICENSE_SERVER_URL } from "./contentKeys";

const LicenseQuery = z.object({
  url: z.string(),
  meeting: z.string(),
  room: z.string().optional(),
  /** In place of the room, for a buffered screenshare. */
  stream: z.string().optional(),
});
/** A ClearKey license request. */
const Challenge = z.object({ kids: z.array(z.string()).min(1) });

const refusal = (message: string) => new Refusal(403, "license_refused", message);

type LicenseDeps = Pick<Service, "sessions" | "meetings" | "contentKeys" | "playback">;

/** The license proxy. It gives the key of a room's current file to those who may watch that room right now. */
export async function licenseRoutes(
  app: FastifyInstance,
  { sessions, meetings, contentKeys, playback }: LicenseDeps,
) {
  function keyOfRoom(caller: Caller, { url, meeting, room, stream }: z.infer<typeof LicenseQuery>) {
    if (url !== LICENSE_SERVER_URL) throw refusal("This service did not name that license server.");
    const seat = meetings.streams
      .inMeeting(meeting)
      .find(({ roomId, ingest }) => (stream ? ingest?.streamId === stream : roomId === room));
    const isPresent = meetings.attendance.meetingsOf(caller.id).includes(meeting);
    const assetId = seat?.ingest?.streamId ?? seat?.damOptions?.assetId;
    if (!seat || !assetId || !isPresent || meetings.watching.refusalFor({ caller }, seat)) {
      throw refusal("You may not watch this presentation.");
    }
    return contentKeys.find({ ownerId: seat.userId, assetId });
  }

  // In a scope of its own, because a challenge comes as bytes, with any content type or none.
  await app.register(async (scope) => {
    scope.removeAllContentTypeParsers();
    scope.addContentTypeParser("*", { parseAs: "string" }, (_request, body, done) =>
      done(null, parseJson(String(body))),
    );

    scope.post("/api/v1/drm/license", async (request, reply) => {
      const caller = requireCaller(sessions, request);
      const key = keyOfRoom(caller, readInput(LicenseQuery, request.query));
      const kid = key?.id.toString("base64url");
      if (!key || readInput(Challenge, request.body).kids.some((asked) => asked !== kid)) {
        throw refusal("That key does not belong to this presentation.");
      }
      const fault = playback.faults.of(caller.id).license;
      if (fault === "refuse") throw refusal("The license server refuses this viewer.");
      if (fault === "fail") throw new Refusal(500, "license_failed", "The license server failed.");
      const license = JSON.stringify({ keys: [{ kty: "oct", kid, k: key.secret.toString("base64url") }] });
      return reply
        .headers({
          "cache-control": "no-store",
          "x-drm-upstream-server": "local ClearKey",
          "x-drm-region": "local",
        })
        .type("application/octet-stream")
        .send(Buffer.from(fault === "empty" ? "" : license));
    });
  });
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
