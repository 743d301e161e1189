import { join } from "node:path";
import type { Service } from "../service";
import { openNoteRelay } from "./noteRelay";
import { openPreparations } from "./preparations";
import { fileSitePath, type Provider } from "./providers";
import { openProviderTrees } from "./providerTrees";
import { openReviewNotes } from "./reviewNotes";

type CloudDeps = Pick<
  Service,
  "tables" | "origin" | "mediaTokens" | "uploads" | "channels" | "channel" | "meetings" | "storage"
> & {
  /** Where people put files of their own, and where samples and downloads lie. */
  folder: string;
};

/** The cloud storage providers, and what the service makes of their files. */
export function openCloud({ tables, folder, origin, mediaTokens, meetings, storage, ...deps }: CloudDeps) {
  const trees = openProviderTrees(folder);

  /** Opens one file for a quarter of an hour. */
  const downloadUrlOf = (userId: string, provider: Provider, fileId: string) => {
    const path = `${fileSitePath(provider, fileId)}/content`;
    return `${origin()}${path}?token=${mediaTokens.mint(path, userId).token}`;
  };

  const preparations = openPreparations({
    ...deps,
    tables,
    folder: join(folder, "downloads"),
    trees,
    downloadUrlOf,
  });

  return {
    trees,
    downloadUrlOf,
    preparations,
    notes: openReviewNotes(tables, join(folder, "notes"), trees),
    noteRelay: openNoteRelay({ channel: deps.channel, meetings, storage, preparations }),
  };
}

export type Cloud = ReturnType<typeof openCloud>;
