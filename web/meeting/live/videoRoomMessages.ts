import * as z from "zod/mini";
import { listOrEmpty, optional, withDefault } from "../../lib/schemaFields";
import type { GatewayMessage } from "../../webrtc/janusMessages";
import type { JanusSession } from "../../webrtc/janusSession";

const Participant = z.looseObject({
  id: z.number(),
  display: optional(z.string()),
  publisher: withDefault(z.boolean(), false),
});

const ParticipantList = z.looseObject({ participants: listOrEmpty(Participant) });

const Refusal = z.looseObject({ error_code: z.number(), error: withDefault(z.string(), "Unknown error") });

/** Fields of one broken kind must not hide the others. */
const PluginNotice = z.looseObject({
  publishers: optional(z.array(Participant)),
  /** "ok" confirms the client's own leave. */
  leaving: optional(z.number()),
  /** What this viewer receives, after a change of it. */
  streams: optional(z.array(z.looseObject({ active: withDefault(z.boolean(), true) }))),
  substream: optional(z.number()),
  temporal: optional(z.number()),
  bwe_estimate: optional(z.number()),
  bwe_acked: optional(z.number()),
  bwe_loss: optional(z.number()),
});

export const parseParticipants = (reply: GatewayMessage) =>
  ParticipantList.parse(reply.plugindata?.data ?? {}).participants;

export const parsePluginNotice = (data: Record<string, unknown>) => PluginNotice.parse(data);

export class VideoRoomRefusal extends Error {
  override readonly name = "VideoRoomRefusal";

  constructor(
    text: string,
    readonly code: number,
  ) {
    super(`${text} (${code})`);
  }
}

export class NoPublisherError extends Error {
  override readonly name = "NoPublisherError";

  constructor(roomId: string | null, subscribers: number) {
    super(`No publishers in room ${roomId} (${subscribers} subscribers)`);
  }
}

/** The plugin reports a refusal as a success with an error inside. */
export async function askVideoRoom(
  session: Pick<JanusSession, "sendTransaction">,
  sessionId: number,
  handleId: number,
  body: Record<string, unknown>,
  jsep?: RTCSessionDescription | null,
): Promise<GatewayMessage> {
  const reply = await session.sendTransaction({
    janus: "message",
    session_id: sessionId,
    handle_id: handleId,
    body,
    ...(jsep && { jsep }),
  });
  const refusal = Refusal.safeParse(reply.plugindata?.data);
  if (refusal.success) throw new VideoRoomRefusal(refusal.data.error, refusal.data.error_code);
  return reply;
}
