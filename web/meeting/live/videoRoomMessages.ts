import { z } from "zod";
import type { GatewayMessage } from "../../janus/janusMessages";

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
  /** "ok" confirms somebody's own leaving. */
  leaving: z.number().optional().catch(undefined),
  substream: z.number().optional().catch(undefined),
  temporal: z.number().optional().catch(undefined),
  bwe_estimate: z.number().optional().catch(undefined),
  bwe_acked: z.number().optional().catch(undefined),
  bwe_loss: z.number().optional().catch(undefined),
});

export const parseParticipants = (answer: GatewayMessage) =>
  ParticipantList.parse(answer.plugindata?.data ?? {}).participants;

export const parsePluginNotice = (data: Record<string, unknown>) => PluginNotice.parse(data);

export function refusalOf(answer: GatewayMessage): { code: number; text: string } | undefined {
  const refusal = Refusal.safeParse(answer.plugindata?.data);
  return refusal.success ? { code: refusal.data.error_code, text: refusal.data.error } : undefined;
}
