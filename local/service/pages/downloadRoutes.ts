import type { FastifyInstance } from "fastify";

/** The installers' place in the feed: a small file in their stead, saved like one. */
export function downloadRoutes(app: FastifyInstance) {
  app.get<{ Params: { system: string; file: string } }>(
    "/platforms/latest/:system/:file",
    async (request, reply) => {
      const fileName = request.params.file.replace(/\+/g, " ").replace(/[^\w .()-]/g, "_");
      return reply
        .header("content-disposition", `attachment; filename="${fileName}"`)
        .type("application/octet-stream")
        .send("This machine's service has no installers. Start the application with: npm start\n");
    },
  );
}
