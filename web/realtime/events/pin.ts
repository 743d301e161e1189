import * as z from "zod/mini";
import { optional, withDefault } from "../../lib/schemaFields";

const PinnedRoom = z.looseObject({
  roomId: z.string(),
  /** "auto" when not chosen by a user. */
  pinnedBy: optional(z.string()),
});

/** The room that is pinned for the whole meeting. */
export const pinEvents = {
  toService: {
    "pin-room": PinnedRoom,
  },
  toPage: {
    "pin-room": z.nullable(PinnedRoom),
    "pin-room-error": z.looseObject({ error: withDefault(z.string(), "") }),
  },
};
