import type { FastifyInstance } from "fastify";
import { z } from "zod";
import type {
  MirisAssetPage,
  MirisOAuthPoll,
  MirisOAuthStart,
  MirisViewerKey,
} from "../../../web/api/mirisApi";
import { bearerOf, requireCaller, requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import type { Service } from "../service";
import { SCENE_ACCOUNT_PATH } from "./accountPage";
import { drawSceneThumbnail } from "./sceneLibrary";

const POLL_INTERVAL_SECONDS = 2;
const PAGE_SIZE = 5;

const THUMBNAILS = "/local/scenes/thumbnails";
const AssetsInput = z.object({
  cursor: z.coerce.number().int().nonnegative().default(0),
  search: z.string().default(""),
});
const IdInput = z.object({ id: z.string() });

export function sceneRoutes(app: FastifyInstance, { sessions, meetings, scenes, origin }: Service) {
  const { accounts, library, faults } = scenes;
  const userOf = (request: Parameters<typeof requireUser>[1]) => requireUser(sessions, request).id;

  // ---- the account

  app.post(
    "/api/v1/miris/oauth/start",
    async (request): Promise<MirisOAuthStart> => ({
      user_code: accounts.start(userOf(request)),
      verification_uri: `${origin()}${SCENE_ACCOUNT_PATH}`,
      interval: POLL_INTERVAL_SECONDS,
    }),
  );
  app.post(
    "/api/v1/miris/oauth/poll",
    async (request): Promise<MirisOAuthPoll> => ({
      status: accounts.poll(userOf(request)),
    }),
  );
  app.get("/api/v1/miris/status", async (request) => ({ connected: accounts.isConnected(userOf(request)) }));
  app.delete("/api/v1/miris/connect", async (request) => {
    accounts.disconnect(userOf(request));
    return { success: true };
  });

  // ---- its scenes

  const assets = () =>
    library.all().map(({ id, name, read, isPublished }) => ({
      id,
      name,
      state: read ? "ready" : "processing",
      thumbnail_url: read ? `${THUMBNAILS}/${encodeURIComponent(id)}` : null,
      is_published: isPublished,
    }));
  const requireAccount = (request: Parameters<typeof requireUser>[1]) => {
    if (accounts.isConnected(userOf(request))) return;
    throw new Refusal(401, "miris_not_connected", "Miris session expired. Please reconnect.");
  };

  app.get("/api/v1/miris/assets", async (request): Promise<MirisAssetPage> => {
    requireAccount(request);
    const { cursor, search } = readInput(AssetsInput, request.query);
    const found = assets().filter(({ name }) => name.toLowerCase().includes(search.toLowerCase()));
    const end = cursor + PAGE_SIZE;
    return { items: found.slice(cursor, end), next_cursor: end < found.length ? String(end) : null };
  });
  app.get("/api/v1/miris/assets/:id", async (request) => {
    requireAccount(request);
    const { id } = readInput(IdInput, request.params);
    const asset = assets().find((one) => one.id === id);
    if (!asset) throw notFound("There is no such scene.");
    return asset;
  });
  app.get(`${THUMBNAILS}/:id`, async (request, reply) => {
    const scene = library.find(readInput(IdInput, request.params).id);
    if (!scene?.read) throw notFound();
    reply.type("image/svg+xml").header("cache-control", "private, max-age=300");
    return drawSceneThumbnail(await scene.read());
  });

  // ---- what viewers load

  app.get("/api/v1/miris/streams/:id/viewer-key", async (request): Promise<MirisViewerKey> => {
    const seat = meetings.watchableSeat(
      requireCaller(sessions, request),
      readInput(IdInput, request.params).id,
    );
    if (!seat.mirisOptions) throw notFound("This presentation has no 3D scene.");
    return { viewerKey: scenes.viewerKeyOf(seat), assetId: seat.mirisOptions.assetId };
  });
  app.get("/local/scenes/:id", async (request, reply) => {
    const { id } = readInput(IdInput, request.params);
    const seat = scenes.seatOf(bearerOf(request.headers.authorization));
    if (seat?.mirisOptions?.assetId !== id) {
      throw new Refusal(403, "viewer_key_refused", "This viewer key doesn't open this scene.");
    }
    const scene = library.find(id);
    if (!scene?.read) throw notFound("There is no such scene.");
    reply.type("application/octet-stream").header("cache-control", "no-store");
    return faults.take(seat.userId, "brokenScenes") ? Buffer.from("This is no scene.") : scene.read();
  });
}
