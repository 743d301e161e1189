import { z } from "zod";
import { streamEvents } from "./streams";

const roomId = z.string().regex(/^\d+$/);

/** Euler angles in radians, applied in the order x, y, z. */
export const ModelOrientation = z.object({ x: z.number(), y: z.number(), z: z.number() });

const Perspective = z.looseObject({
  roomId,
  orientation: ModelOrientation,
  transactionId: z.string().optional(),
  cameraDistance: z.number().positive().optional().catch(undefined),
  /** The last message of a gesture. */
  final: z.boolean().optional(),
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
      orientation: ModelOrientation.optional(),
      cameraDistance: z.number().positive().optional(),
    }),
  },
  toPage: {
    /** `updatedAt` is the service's ordering stamp; a larger one is newer. */
    "miris-orientation-update": Perspective.extend({ updatedAt: z.number().optional() }),
    "miris-orientation-error": z.looseObject({
      error: z.string().optional().catch(undefined),
      context: z.string().optional().catch(undefined),
    }),
    "miris-shared-orientation-control": streamEvents.toPage["miris-shared-orientation-control"],
  },
};

export type ModelOrientation = z.infer<typeof ModelOrientation>;
export type PerspectiveUpdate = z.infer<(typeof sceneEvents.toPage)["miris-orientation-update"]>;
