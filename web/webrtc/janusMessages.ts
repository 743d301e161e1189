import * as z from "zod/mini";

/** What the gateway sends, on the socket's text frames. Fields that nobody reads pass through. */
export const gatewayMessageSchema = z.looseObject({
  janus: z.string(),
  transaction: z.optional(z.string()),
  sender: z.optional(z.number()),
  session_id: z.optional(z.number()),
  data: z.optional(z.looseObject({ id: z.optional(z.number()) })),
  plugindata: z.optional(z.looseObject({ data: z.optional(z.record(z.string(), z.unknown())) })),
  jsep: z.optional(z.looseObject({ type: z.enum(["offer", "answer"]), sdp: z.string() })),
  error: z.optional(z.looseObject({ code: z.optional(z.number()), reason: z.optional(z.string()) })),
  reason: z.optional(z.string()),
  candidate: z.optional(z.looseObject({})),
  type: z.optional(z.string()),
  mid: z.optional(z.string()),
  receiving: z.optional(z.boolean()),
});

export type GatewayMessage = z.output<typeof gatewayMessageSchema>;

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
