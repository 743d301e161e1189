import { posix } from "node:path";
import type { FastifyInstance, FastifyReply, FastifyRequest } from "fastify";
import { z } from "zod";
import { bearerOf, requireCaller, requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import { fileBelow, sendFile } from "../pages/servePages";
import { cookieAttributes } from "../people/cookies";
import type { Service } from "../service";
import { organizationOf } from "../workspaces/organizationGuard";
import { isFileOf } from "./localFiles";
import type { FileRef } from "./presentableFiles";

export const MEDIA_COOKIE = "media-tessavon";

/** Captures the workspace (for its own bucket), the owner, the asset, and the path below the asset. */
const MEDIA_PATH = /^\/(?:dam|dam-byos3\/([^/]+))\/([^/]+)\/([^/]+)\/(.*)$/;

const CookieInput = z.union([
  z.strictObject({ damType: z.string(), assetId: z.string(), priorToken: z.string().optional() }),
  z.strictObject({
    roomId: z.coerce.string(),
    meetingId: z.string().optional(),
    isPublisher: z.boolean().optional(),
    forensicScreenshare: z.boolean().optional(),
    serverIp: z.string().optional(),
    region: z.string().optional(),
    deviceType: z.string().optional(),
    operatingSystem: z.string().optional(),
    platform: z.string().optional(),
    priorToken: z.string().optional(),
  }),
]);

export function mediaRoutes(app: FastifyInstance, service: Service) {
  const { sessions, mediaTokens, localFiles, uploads } = service;

  /** One media cookie at a time: each grant takes the place of the one before. */
  const grant = (reply: FastifyReply, path: string, callerId: string) => {
    const resourcePath = `${path}*`;
    const { token, expiresAt } = mediaTokens.mint(resourcePath, callerId);
    reply.setCookie(MEDIA_COOKIE, token, { ...cookieAttributes(reply), expires: new Date(expiresAt) });
    return { token, expiresAt, resourcePath, resourcePaths: [resourcePath] };
  };

  const ownFile = (userId: string, file: FileRef) => {
    const found = service.files.find({ userId }, file);
    if (!found) throw notFound("There is no such file.");
    return found;
  };

  app.post("/api/v1/dam/playback-cookie", async (request, reply) => {
    const caller = requireCaller(sessions, request);
    const input = readInput(CookieInput, request.body);
    if ("assetId" in input) return grant(reply, ownFile(caller.id, input).mediaPath, caller.id);
    const { ingestPathFor, mediaPathFor } = service.meetings;
    const path = (input.isPublisher ? ingestPathFor : mediaPathFor)(caller, input.roomId);
    return grant(reply, path, caller.id);
  });

  app.get("/api/v1/dam/preview-url", async (request, reply) => {
    const { id } = requireUser(sessions, request);
    const wanted = readInput(z.object({ damType: z.string(), assetId: z.string() }), request.query);
    const { media, mediaPath } = ownFile(id, wanted);
    const { token, expiresAt, resourcePath } = grant(reply, mediaPath, id);
    return {
      url: media.manifestUrls?.high,
      mode: media.mode,
      cookieExpiresAt: expiresAt,
      resourcePath,
      token,
    };
  });

  app.get("/api/v1/dam/local-files", async (request, reply) => {
    const { id } = requireUser(sessions, request);
    reply.header("x-playback-token", grant(reply, `/dam/${id}/`, id).token);
    return localFiles.listOf(id).filter((file) => isFileOf(file, organizationOf(request)));
  });
  app.delete("/api/v1/dam/local-files", async (request) => {
    const { id } = requireUser(sessions, request);
    const { s3Key } = readInput(z.strictObject({ s3Key: z.string() }), request.body);
    await uploads.remove({ ownerId: id, assetId: s3Key });
    return { success: true };
  });

  async function serveMedia(request: FastifyRequest, reply: FastifyReply) {
    // Normalised first: a path through a permitted folder must not end in a forbidden one.
    const requested = posix.normalize(decodeURIComponent(request.url.split("?")[0] ?? ""));
    const [, workspaceId, ownerId = "", assetId = "", rest = ""] = MEDIA_PATH.exec(requested) ?? [];
    const path = requested.replace(/^\/dam-byos3\/[^/]+/, "/dam");
    const tokens = [bearerOf(request.headers.authorization), request.cookies[MEDIA_COOKIE]];
    if (!tokens.some((token) => mediaTokens.opens(token, path))) {
      throw new Refusal(403, "media_not_authorized", "Nothing you hold opens this file.");
    }
    const bucket = localFiles.bucketOf(ownerId, assetId);
    if (bucket?.workspaceId !== workspaceId) throw notFound();

    const playlist = uploads.playlistAt({ ownerId, assetId }, rest);
    if (playlist !== undefined) {
      return reply.header("cache-control", "no-store").type("application/vnd.apple.mpegurl").send(playlist);
    }
    const root = bucket?.folder ?? localFiles.mediaRoot;
    const file = await fileBelow(root, path);
    if (file === undefined) throw notFound();
    return sendFile(reply, root, file);
  }
  app.get("/dam/*", serveMedia);
  app.get("/dam-byos3/*", serveMedia);
}
