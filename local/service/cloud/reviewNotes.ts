import { mkdirSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { SourceAnnotation, SourceAnnotations } from "../../../web/api/annotationsApi";
import { type AnnotationProvider, DamType } from "../../../web/stores/vocabulary";
import type { JsonTables } from "../core/jsonTables";
import { notFound } from "../core/refusal";
import { newId } from "../core/secrets";
import type { ProviderTrees } from "./providerTrees";
import { SAMPLE_COMMENTS } from "./sampleTree";

interface Attachment {
  /** Begins with the file's id, because whoever asks for an attachment names nothing else. */
  id: string;
  name: string;
  contentType: string;
  /** A sample's picture is the film's own frame at this second. */
  frameAtSec?: number;
}

export interface ReviewNote {
  id: string;
  provider: AnnotationProvider;
  fileId: string;
  /** Absent for a comment on the whole file. */
  mediaTimeSec?: number;
  author: string;
  createdAt: string;
  text: string;
  attachments: Attachment[];
}

export type NewNote = Pick<ReviewNote, "provider" | "fileId" | "mediaTimeSec" | "author" | "text"> & {
  file?: { name: string; contentType: string; bytes: Uint8Array };
};

/** The comments that each review tool keeps on its files. */
export function openReviewNotes(tables: JsonTables, folder: string, trees: ProviderTrees) {
  const table = tables.table<ReviewNote>("review-notes");
  mkdirSync(folder, { recursive: true });

  function samplesOf(provider: AnnotationProvider, fileId: string): ReviewNote[] {
    const file = trees.file(provider, fileId);
    return (SAMPLE_COMMENTS[file.name] ?? []).map(({ at, author, text, hasFrame }, index) => ({
      id: `${fileId}--comment${index}`,
      provider,
      fileId,
      mediaTimeSec: at,
      author,
      createdAt: file.createdAt,
      text,
      attachments: hasFrame
        ? [{ id: `${fileId}--frame${index}`, name: "frame.jpg", contentType: "image/jpeg", frameAtSec: at }]
        : [],
    }));
  }

  /** In the order of the film; comments on the whole file come first. */
  function list(provider: AnnotationProvider, fileId: string): ReviewNote[] {
    const own = table.values().filter((note) => note.provider === provider && note.fileId === fileId);
    return [...samplesOf(provider, fileId), ...own].toSorted(
      (a, b) => (a.mediaTimeSec ?? -1) - (b.mediaTimeSec ?? -1),
    );
  }

  return {
    list,
    async add({ file, ...fields }: NewNote): Promise<ReviewNote> {
      const attachments: Attachment[] = [];
      if (file) {
        const id = `${fields.fileId}--${newId("attachment")}`;
        await writeFile(join(folder, id), file.bytes);
        attachments.push({ id, name: file.name, contentType: file.contentType });
      }
      const note = { ...fields, id: newId("note"), createdAt: new Date().toISOString(), attachments };
      table.set(note.id, note);
      return note;
    },

    /** What the tool tells other applications. */
    publish(provider: AnnotationProvider, fileId: string): SourceAnnotations {
      const notes = list(provider, fileId);
      const annotations = notes.flatMap(({ id, mediaTimeSec, author, createdAt, text, attachments }) => {
        if (mediaTimeSec === undefined) return [];
        return {
          id,
          mediaTimeSec,
          author,
          createdAt,
          text,
          attachments: attachments.map(({ id, name, contentType }) => ({
            id,
            name,
            // Frame.io gives its images to nobody but its own pages.
            viewable: provider !== DamType.FRAMEIO && contentType.startsWith("image/"),
          })),
        } satisfies SourceAnnotation;
      });
      return { annotations, untimed: notes.length - annotations.length };
    },

    async attachment(provider: AnnotationProvider, attachmentId: string) {
      const [fileId = ""] = attachmentId.split("--");
      const attachment = list(provider, fileId)
        .flatMap((note) => note.attachments)
        .find(({ id }) => id === attachmentId);
      if (!attachment) throw notFound("There is no such attachment.");
      const { contentType, frameAtSec } = attachment;
      const bytes =
        frameAtSec === undefined
          ? await readFile(join(folder, attachment.id))
          : await trees.frame(provider, fileId, frameAtSec);
      return { contentType, bytes };
    },
  };
}
