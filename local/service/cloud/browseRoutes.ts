/*
 * Lets a user walk through the files of a connected storage provider. Accounts, workspaces,
 * projects and folders are levels of one tree, each listed by the id of its parent. These routes
 * and the two that hand out download URLs pass through `open`, which settles user and provider.
 * The content route at the end asks for the token in its URL instead, so the URL works by itself.
 */
import { createReadStream } from "node:fs";
import { stat } from "node:fs/promises";
import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { STORAGE_PROVIDERS } from "../../../web/stores/cloudProviders";
import { requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { Refusal } from "../core/refusal";
import type { Service } from "../service";
import { organizationOf } from "../workspaces/organizationGuard";
import { fileSitePath } from "./providers";
import { providerOf } from "./storageRoutes";

/**
 * Query values arrive as text, so "50" is turned into 50. A negative number or a fraction is
 * refused.
 */
const ListInput = z.object({ after: z.coerce.number().int().nonnegative().optional() });
const Id = z.object({ id: z.string() });

/** What a connected provider holds: its listings, thumbnails and downloads. */
export function browseRoutes(app: FastifyInstance, { sessions, storage, mediaTokens, cloud }: Service) {
  const { trees, preparations } = cloud;

  /** Refuses whoever has no living session with the provider. */
  const open = (request: FastifyRequest) => {
    const { id: userId } = requireUser(sessions, request);
    const provider = providerOf(request);
    // Called for its refusal alone; the result isn't used.
    storage.use(userId, provider);
    return { userId, provider };
  };
  const list = (request: FastifyRequest, parentId?: string) =>
    trees.list(open(request).provider, parentId, readInput(ListInput, request.query).after);

  app.get("/api/v1/dam/accounts", async (request) => {
    const { data, next } = list(request);
    return { data: data.map((account) => ({ ...account, roles: ["owner"] })), next };
  });
  app.get<{ Params: { account: string } }>("/api/v1/dam/workspaces/:account", async (request) =>
    list(request, request.params.account),
  );
  app.get<{ Params: { workspace: string } }>("/api/v1/dam/projects/:account/:workspace", async (request) => {
    // The account in the path isn't read, as the workspace's id is enough to find its projects.
    // Each project is its own root folder, so its id also fits the children route.
    const workspaceId = request.params.workspace;
    const { data, next } = list(request, workspaceId);
    return { data: data.map((project) => ({ ...project, workspaceId, rootFolderId: project.id })), next };
  });
  app.get<{ Params: { folder: string } }>(
    "/api/v1/dam/folders/:account/:folder/children",
    async (request) => {
      const { userId, provider } = open(request);
      const { data, next } = list(request, request.params.folder);
      // The preparation's fields come second and win over fields of the same name in the listing.
      return {
        data: data.map((item) => ({
          ...item,
          ...preparations.describe(userId, organizationOf(request), provider, item.id),
        })),
        next,
      };
    },
  );

  app.get("/api/v1/dam/thumbnails/:id", async (request, reply) => {
    const thumbnail = await trees.thumbnail(open(request).provider, readInput(Id, request.params).id);
    return reply.type("image/jpeg").send(thumbnail);
  });

  const downloadUrl = async (request: FastifyRequest) => {
    const { userId, provider } = open(request);
    // The URL gets the id of the file that was found, not the raw parameter, so an unknown file
    // has to fail here and not at the download.
    const { id } = trees.file(provider, readInput(Id, request.params).id);
    return { url: cloud.downloadUrlOf(userId, provider, id) };
  };
  app.get("/api/v1/dam/asset-url/:id", downloadUrl);
  app.get("/api/v1/dam/box/download-url/:id", downloadUrl);

  for (const provider of STORAGE_PROVIDERS) {
    app.get(`${fileSitePath(provider, ":id")}/content`, async (request, reply) => {
      const { id } = readInput(Id, request.params);
      const { token } = readInput(z.object({ token: z.string().optional() }), request.query);
      // This path must be put together exactly as `downloadUrlOf` does it when minting, or no
      // token would match.
      if (!mediaTokens.opens(token, `${fileSitePath(provider, id)}/content`)) {
        throw new Refusal(403, "download_not_authorized", "This download URL is not valid, or has expired.");
      }
      const path = await trees.read(provider, id);
      // A stream doesn't tell its size, so the length is set from the file; clients can then show
      // progress.
      return reply
        .type("application/octet-stream")
        .header("content-length", (await stat(path)).size)
        .send(createReadStream(path));
    });
  }
}
