import { z } from "zod";

/** What the gateway sends, on the socket's text frames. Fields that nobody reads pass through. */
export const gatewayMessageSchema = z.looseObject({
  janus: z.string(),
  transaction: z.string().optional(),
  sender: z.number().optional(),
  session_id: z.number().optional(),
  data: z.looseObject({ id: z.number().optional() }).optional(),
  plugindata: z.looseObject({ data: z.record(z.string(), z.unknown()).optional() }).optional(),
  jsep: z.looseObject({ type: z.enum(["offer", "answer"]), sdp: z.string() }).optional(),
  error: z.looseObject({ code: z.number().optional(), reason: z.string().optional() }).optional(),
  reason: z.string().optional(),
  candidate: z.looseObject({}).optional(),
  type: z.string().optional(),
  mid: z.string().optional(),
  receiving: z.boolean().optional(),
});

export type GatewayMessage = z.infer<typeof gatewayMessageSchema>;

export interface GatewayRequest {
  janus: string;
  session_id?: number;
  handle_id?: number;
  transaction?: string;
  [field: string]: unknown;
}

/** A candidate in the form the gateway trickles and takes; {completed: true} ends the list. */
export interface TrickledCandidate {
  candidate?: string;
  sdpMid?: string | null;
  sdpMLineIndex?: number | null;
  completed?: boolean;
}

/** A request that the gateway itself refused; its plugins put the code (4xx) into the text. */
export class GatewayRefusal extends Error {
  override readonly name = "GatewayRefusal";

  constructor(
    reason: string,
    readonly code: number | undefined,
  ) {
    super(reason);
  }
}
