import * as z from "zod/mini";

export const workspaceEvents = {
  toService: {},
  toPage: {
    /** Says only that something changed: the page asks for the workspaces anew. */
    "workspace-updated": z.unknown(),
  },
};
