import { z } from "zod";

const PinnedRoom = z.looseObject({
  roomId: z.string(),
  /** "auto" when not chosen by a user. */
  pinnedBy: z.string().nullish(),
});

/** The room that is pinned for the whole meeting. */
export const pinEvents = {
  toService: {
    "pin-room": PinnedRoom,
  },
  toPage: {
    "pin-room": PinnedRoom.nullable(),
    "pin-room-error": z.looseObject({ error: z.string().default("") }),
  },
};
