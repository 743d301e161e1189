/*
 * Registers the HTTP routes by which a page claims and fills a channel and a player fetches its
 * film. The routes that manage a channel find it through `own`, so they need its signed-in owner;
 * the output route asks for a media token instead. Segments go to the URLs that `presign` hands
 * out, while the playlist is posted here. That playlist then decides which names the output route
 * answers.
 */
import { readFile } from "node:fs/promises";
import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { MEDIA_PACKAGE_FILE_LIMIT } from "../../../web/stores/uploadQueueState";
import { bearerOf, requireUser } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { notFound, Refusal } from "../core/refusal";
import { isFileOf } from "../media/localFiles";
import { MEDIA_COOKIE } from "../media/mediaRoutes";
import { SourceMedia } from "../media/sourceMedia";
import type { Service } from "../service";
import { organizationOf } from "../workspaces/organizationGuard";
import { egressPathOf } from "./channels";
import { buildEgressMaster, buildEgressPlaylist, encryptedNameOf, INIT_NAME, protectSegment } from "./egress";

const CHANNELS = "/api/v1/mediapackage/channels";

/**
 * Shared by the claim and the later change, so both take whole seconds from 1 to 30.
 */
const Seconds = z.int().min(1).max(30);
const ClaimInput = z.strictObject({
  fileName: z.string().optional(),
  thumbnailUrl: z.string().startsWith("data:image/").optional(),
  isDrmEnabled: z.boolean().optional(),
  organizationId: z.string().optional(),
  segmentSeconds: Seconds.optional(),
});
// The name becomes a file's.
const ObjectInput = z.object({ filename: z.string().regex(/^[\w-]{1,100}\.(ts|jpe?g)$/) });
/**
 * The parsed object goes into the channel as it is. Being strict keeps a body from setting other
 * fields, such as `status` or `ownerId`.
 */
const SnapshotInput = z.strictObject({
  fileId: z.string(),
  metadataDuration: z.number().nonnegative().optional(),
  expectedCount: z.number().optional(),
});
const CompleteInput = z.strictObject({
  ...SourceMedia,
  firstSegmentEpochMs: z.number().optional(),
  sourceAssetId: z.string().optional(),
});

type ChannelRoutesDeps = Pick<Service, "sessions" | "channels" | "mediaTokens" | "channel" | "startPage">;

export function channelRoutes(app: FastifyInstance, deps: ChannelRoutesDeps) {
  const { sessions, channels, mediaTokens } = deps;
  deps.startPage.add({
    section: "present",
    title: "Buffer a file without caching",
    text: `In the desktop window, open Settings in the account menu, set "Buffer files" to "Buffer without caching" and add up to ${MEDIA_PACKAGE_FILE_LIMIT} videos. Nothing of them stays once they are removed.`,
  });
  const idOf = (request: FastifyRequest) => readInput(z.object({ id: z.string() }), request.params).id;
  // Looks the channel up among those of the signed-in user, so a foreign id ends like an unknown
  // one, with 404.
  const own = (request: FastifyRequest) => channels.owned(requireUser(sessions, request).id, idOf(request));

  app.post(CHANNELS, async (request) => {
    const { id } = requireUser(sessions, request);
    // The request's organization is spread last and replaces one in the body, even when it is
    // undefined.
    const wish = { ...readInput(ClaimInput, request.body ?? {}), organizationId: organizationOf(request) };
    return channels.describe(channels.claim(id, wish));
  });
  app.get(CHANNELS, async (request) =>
    channels
      .listOf(requireUser(sessions, request).id)
      .filter((channel) => isFileOf(channel, organizationOf(request)))
      .map(channels.describe),
  );
  app.get(`${CHANNELS}/:id`, async (request) => channels.describe(own(request)));
  app.delete(`${CHANNELS}/:id`, async (request, reply) => {
    // Awaited, so that 204 is not sent before the release is through, and a failed release is not
    // reported as done.
    await channels.release(own(request));
    return reply.code(204).send();
  });

  app.post(`${CHANNELS}/:id/segment-duration`, async (request) => {
    const channel = own(request);
    const { seconds } = readInput(z.strictObject({ seconds: Seconds }), request.body);
    // `configuredAt` is renewed by every accepted call, even when the length stays the same.
    channels.update(channel, { segmentSeconds: seconds, configuredAt: Date.now() });
    return { segmentDurationSeconds: seconds };
  });
  // The name is checked before a URL is made for it: "stream0.ts" passes, "../a.ts" fails at its
  // first dot.
  app.get(`${CHANNELS}/:id/segment-url`, async (request) => ({
    url: await channels.presign(own(request), readInput(ObjectInput, request.query).filename),
  }));
  app.post(`${CHANNELS}/:id/master`, async (request) => {
    const channel = own(request);
    // The content type holds the boundary between the form's parts, without which the body can't
    // be parsed.
    const headers = { "content-type": request.headers["content-type"] ?? "" };
    // Wrapping the text in a `Response` borrows the platform's form parser. A body that it can't
    // read becomes undefined and gets the same 400 as a form without the field. Only the field's
    // presence counts; its content is not kept.
    const form = await new Response(String(request.body), { headers }).formData().catch(() => undefined);
    if (!form?.has("master")) throw new Refusal(400, "invalid_request", 'The form has no field "master".');
    channels.update(channel, { hasMaster: true });
    return {};
  });
  app.post(`${CHANNELS}/:id/playlist`, async (request) => {
    const channel = own(request);
    // Called for its refusal alone: a playlist of any other variant is not taken in.
    readInput(z.object({ variant: z.literal("stream") }), request.query);
    channels.ingestPlaylist(channel, String(request.body));
    return {};
  });
  app.get(`${CHANNELS}/:id/probe`, async (request) => channels.probe(own(request)));
  // Arming here is a matter of time alone.
  app.post(`${CHANNELS}/:id/prime`, async (request) => channels.probe(own(request)));
  app.post(`${CHANNELS}/:id/snapshot-thumbnails`, async (request) => {
    channels.update(own(request), readInput(SnapshotInput, request.body));
    return {};
  });
  app.post(`${CHANNELS}/:id/complete`, async (request) => {
    const channel = own(request);
    // The body is only checked; none of its values are stored.
    readInput(CompleteInput, request.body);
    // A channel can't become ready before a playlist was taken in, since the output route would
    // have nothing to list.
    if (!channel.playlist) throw new Refusal(409, "channel_empty", "Nothing was pushed to this channel.");
    channels.update(channel, { status: "ready" });
    // Reaches all open pages of the owner, including the one that made this request. The payload
    // is empty, so a page has to ask for the channels to learn what changed.
    deps.channel.sendTo(channel.ownerId, "mp-channels-changed", {});
    return {};
  });

  app.get("/out/v1/:id/:name", async (request, reply) => {
    const { id, name } = readInput(z.object({ id: z.string(), name: z.string() }), request.params);
    // Either token is enough, so a bearer that doesn't open this channel does no harm beside a
    // cookie that does.
    const tokens = [bearerOf(request.headers.authorization), request.cookies[MEDIA_COOKIE]];
    // Comes before the lookup: without a fitting token, an unknown id and an existing channel both
    // answer 403.
    if (!tokens.some((token) => mediaTokens.opens(token, egressPathOf(id)))) {
      throw new Refusal(403, "media_not_authorized", "Nothing you hold opens this channel.");
    }
    const channel = channels.find(id);
    const playlist = channel && channels.served(channel);
    if (!channel || !playlist) throw notFound();
    // Undefined for an unprotected channel. The key decides which segment names match, the content
    // type and whether the bytes are encrypted on the way out.
    const key = channels.keyOf(channel);
    reply.header("cache-control", "no-store");
    if (name === "index.m3u8" || name === "stream.m3u8") {
      // The master is built from the first segment's file, so a playlist without segments is
      // answered with 404 under both names.
      const [first] = playlist.segments;
      if (!first) throw notFound();
      reply.type("application/vnd.apple.mpegurl");
      return name === "index.m3u8"
        ? buildEgressMaster(channels.fileOf(channel, first.name))
        : buildEgressPlaylist(playlist, key);
    }

    // Only what the playlist lists is served, and of a protected channel never the pushed bytes.
    const isInit = key !== undefined && name === INIT_NAME;
    // The init segment has no entry of its own and is made from the first segment, which is what
    // `isInit` lets `find` return. With a key, the name is compared to the encrypted one, so
    // asking for "stream0.ts" matches nothing and ends in 404.
    const segment = playlist.segments.find(
      (one) => isInit || name === (key ? encryptedNameOf(one.name) : one.name),
    );
    if (!segment) throw notFound();
    // Takes the name from the playlist's entry, not from the URL, so no requested path reaches the
    // file system.
    const file = channels.fileOf(channel, segment.name);
    reply.type(key ? "video/mp4" : "video/MP2T");
    return key ? protectSegment(file, key, isInit ? "init" : "media") : readFile(file);
  });
}
