import { z } from "zod";
import type { GatewayMessage } from "../../webrtc/janusMessages";
import type { JanusSession } from "../../webrtc/janusSession";

const Participant = z.looseObject({
  id: z.number(),
  display: z.string().optional(),
  publisher: z.boolean().default(false),
});

const ParticipantList = z.looseObject({ participants: z.array(Participant).default([]) });

const Refusal = z.looseObject({ error_code: z.number(), error: z.string().default("Unknown error") });

/** Fields of one broken kind must not hide the others. */
const PluginNotice = z.looseObject({
  publishers: z.array(Participant).optional().catch(undefined),
  /** "ok" confirms the client's own leave. */
  leaving: z.number().optional().catch(undefined),
  /** What this viewer receives, after a change of it. */
  streams: z
    .array(z.looseObject({ active: z.boolean().default(true) }))
    .optional()
    .catch(undefined),
  substream: z.number().optional().catch(undefined),
  temporal: z.number().optional().catch(undefined),
  bwe_estimate: z.number().optional().catch(undefined),
  bwe_acked: z.number().optional().catch(undefined),
  bwe_loss: z.number().optional().catch(undefined),
});

export const parseParticipants = (answer: GatewayMessage) =>
  ParticipantList.parse(answer.plugindata?.data ?? {}).participants;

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

/** The plugin reports a refusal as a success with an error inside. */
export async function askVideoRoom(
  session: Pick<JanusSession, "sendTransaction">,
  sessionId: number,
  handleId: number,
  body: Record<string, unknown>,
  jsep?: RTCSessionDescription | null,
): Promise<GatewayMessage> {
  const answer = await session.sendTransaction({
    janus: "message",
    session_id: sessionId,
    handle_id: handleId,
    body,
    ...(jsep && { jsep }),
  });
  const refusal = Refusal.safeParse(answer.plugindata?.data);
  if (refusal.success) throw new VideoRoomRefusal(refusal.data.error, refusal.data.error_code);
  return answer;
}
