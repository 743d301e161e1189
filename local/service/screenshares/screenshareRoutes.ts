import type { FastifyInstance, FastifyRequest } from "fastify";
import { z } from "zod";
import { bearerOf } from "../core/callerOf";
import { readInput } from "../core/readInput";
import { forbidden, notFound, Refusal } from "../core/refusal";
import { isSameSecret } from "../core/secrets";
import { drmConfigOf } from "../drm/contentKeys";
import { MEDIA_COOKIE } from "../media/mediaRoutes";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";
import { ingestPathOf, screensharePathOf } from "./sharePaths";

const StreamParams = z.object({ streamId: z.string() });
const FileParams = z.object({ file: z.string() });
/** A low-latency player names the part it waits for. */
const PlaylistQuery = z.object({
  _HLS_msn: z.coerce.number().int().nonnegative().optional(),
  _HLS_part: z.coerce.number().int().nonnegative().optional(),
});

type ScreenshareDeps = Pick<
  Service,
  "people" | "meetings" | "mediaTokens" | "contentKeys" | "mediaServer" | "startPage"
>;

/** Where presenters send their screens over WHIP, and viewers load them as HLS. */
export function screenshareRoutes(app: FastifyInstance, deps: ScreenshareDeps) {
  const { people, mediaTokens, contentKeys, mediaServer } = deps;
  const { seats, streams } = deps.meetings;
  deps.startPage.add({
    section: "present",
    title: "Share a screen through the buffer",
    text: 'In the desktop window, open Settings in the account menu, set "App window buffering" to "Default with buffer", and press "Present your screen". Turn on DRM or the forensic watermark, and look at it from two browsers. In a browser, share a tab: it brings its sound.',
  });
  const keyOwnerOf = (seat: Seat, streamId: string) => ({ ownerId: seat.userId, assetId: streamId });

  seats.onEnd((seat) => {
    if (!seat.ingest) return;
    mediaServer.end(seat.ingest.streamId);
    contentKeys.remove(keyOwnerOf(seat, seat.ingest.streamId));
  });

  streams.addToWatchAnswers((seat) => {
    if (!seat.ingest) return undefined;
    return {
      streamId: seat.ingest.streamId,
      ...(seat.drmEnabled && { drmConfig: drmConfigOf(seat.drmHardware ?? false) }),
      ...(seat.forensicWatermarkEnabled && { forensicHlsUrl: `${screensharePathOf(seat)}index.m3u8` }),
    };
  });

  app.post("/mediamtx/:region/:server/whip/:streamId/whip", async (request, reply) => {
    const { streamId } = readInput(StreamParams, request.params);
    const { whip_token: token } = readInput(z.object({ whip_token: z.string().optional() }), request.query);
    const seat = seats.byStream(streamId);
    if (!seat?.ingest || !isSameSecret(seat.ingest.token, token))
      throw forbidden("This token opens no stream.");
    const key = seat.drmEnabled ? contentKeys.ensure(keyOwnerOf(seat, streamId)) : undefined;
    const answer = await mediaServer.publish(streamId, String(request.body), { key }).catch((error) => {
      throw new Refusal(502, "offer_failed", `The offer was not accepted. ${(error as Error).message}`);
    });
    if (seats.byStream(streamId) !== seat) {
      mediaServer.end(streamId);
      throw notFound("The presentation has ended.");
    }
    return reply.code(201).header("location", ingestPathOf(seat)).type("application/sdp").send(answer);
  });

  async function serve(request: FastifyRequest, seat: Seat | undefined) {
    const path = seat && screensharePathOf(seat);
    // Also refuses the clear URLs of a protected share.
    const requested = request.url.split("?")[0] ?? "";
    if (!seat?.ingest || !path || !requested.startsWith(path)) throw notFound();
    const tokens = [bearerOf(request.headers.authorization), request.cookies[MEDIA_COOKIE]];
    const viewerId = tokens.map((token) => mediaTokens.holder(token, path)).find(Boolean);
    if (!viewerId) throw new Refusal(403, "media_not_authorized", "Nothing you hold opens this stream.");

    const { file } = readInput(FileParams, request.params);
    const query = readInput(PlaylistQuery, request.query);
    const position = { sequence: query._HLS_msn, part: query._HLS_part };
    const share = mediaServer.find(seat.ingest.streamId);
    const viewer = { id: viewerId, name: people.get(viewerId)?.name ?? viewerId };
    const found = seat.forensicWatermarkEnabled
      ? await share?.readMarked(viewer, file, position)
      : await share?.read(file, position);
    if (!found) throw notFound();
    return found;
  }

  app.get("/mediamtx/:region/:server/:folder/:streamId/:file", async (request, reply) => {
    const { streamId } = readInput(StreamParams, request.params);
    const { type, body } = await serve(request, seats.byStream(streamId));
    return reply.header("cache-control", "no-store").type(type).send(body);
  });
  app.get("/forensic/:roomId/:file", async (request, reply) => {
    const { roomId } = readInput(z.object({ roomId: z.string() }), request.params);
    const { type, body } = await serve(request, seats.byRoom(roomId));
    return reply.header("cache-control", "no-store").type(type).send(body);
  });
}
