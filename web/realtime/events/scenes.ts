import * as z from "zod/mini";
import { optional } from "../../lib/schemaFields";

const roomId = z.string().check(z.regex(/^\d+$/));

/** Euler angles in radians, applied in the order x, y, z. */
export const ModelOrientation = z.object({ x: z.number(), y: z.number(), z: z.number() });

const Perspective = z.looseObject({
  roomId,
  orientation: ModelOrientation,
  transactionId: optional(z.string()),
  cameraDistance: optional(z.number().check(z.positive())),
  /** The last message of a gesture. */
  final: optional(z.boolean()),
});

/** How a 3D scene is turned together. */
export const sceneEvents = {
  toService: {
    "miris-orientation-subscribe": z.object({ roomId }),
    "miris-orientation-unsubscribe": z.object({ roomId }),
    "miris-orientation-update": Perspective,
    /** From the presenter only. The perspective comes along when it is switched on. */
    "miris-shared-orientation-control": z.object({
      roomId,
      sharedOrientationControl: z.boolean(),
      orientation: z.optional(ModelOrientation),
      cameraDistance: z.optional(z.number().check(z.positive())),
    }),
  },
  toPage: {
    /** `updatedAt` is the service's ordering stamp; a larger one is newer. */
    "miris-orientation-update": z.extend(Perspective, { updatedAt: optional(z.number()) }),
    "miris-orientation-error": z.looseObject({
      error: optional(z.string()),
      context: optional(z.string()),
    }),
  },
};

export type ModelOrientation = z.output<typeof ModelOrientation>;
export type PerspectiveUpdate = z.output<(typeof sceneEvents.toPage)["miris-orientation-update"]>;
