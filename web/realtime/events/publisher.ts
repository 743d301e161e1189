import { z } from "zod";

const colourFacts = {
  colorTransfer: z.enum(["hlg", "pq"]).optional(),
  /** Only with "pq". */
  hdrPeakNits: z.number().positive().optional(),
};

/** Events that a presenting page sends, and those that viewers receive about its source. */
export const publisherEvents = {
  toService: {
    "publisher-heartbeat": z.object({}),
    "publisher-ready": z.looseObject({
      sourceType: z.enum(["desktop", "meeting-room"]).optional(),
      ...colourFacts,
    }),
    /** Browser publishers add the description of the source and of what they send. */
    "publisher-source-update": z.looseObject({
      ...colourFacts,
      mediaInfo: z.record(z.string(), z.unknown()).optional(),
    }),
    "switch-source": z.looseObject({ sourceType: z.string().optional() }),
  },
  toPage: {
    "switch-source": z.looseObject({
      roomId: z.union([z.string(), z.number()]).transform(String),
      sourceType: z.string().optional(),
    }),
  },
};
