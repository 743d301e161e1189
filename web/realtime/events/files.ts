import { z } from "zod";

const file = { assetId: z.string(), damType: z.string().nullish() };

/** What becomes of the files that people uploaded or had prepared. */
export const fileEvents = {
  toService: {},
  toPage: {
    "dam-prepare-complete": z.looseObject(file),
    "dam-file-removed": z.looseObject(file),
  },
};
