import type { AnnotationProvider } from "../stores/vocabulary";
import { apiPath } from "./apiPath";
import { apiClient } from "./client";
import { damRequestConfig } from "./damSession";
import { bodyOf, getJson } from "./jsonRequests";
import { given, listOf, record } from "./readJson";

/** An image or other file that somebody attached to a comment in a review tool. */
export interface SourceAnnotationAttachment {
  id: string;
  name: string;
  /** An image that the service can fetch; others open only in the tool. */
  viewable: boolean;
}

/** A timed comment of a review tool. */
export interface SourceAnnotation {
  id: string;
  mediaTimeSec: number;
  author?: string;
  /** A date as text. */
  createdAt?: string;
  text?: string;
  attachments: SourceAnnotationAttachment[];
}

export interface SourceAnnotations {
  annotations: SourceAnnotation[];
  /** Comments without a media time, which cannot be shown. */
  untimed: number;
}

/** The response to a drawing that was saved in a review tool. */
export interface SavedAnnotation {
  /** Where the note stands in the tool. */
  noteUrl: string;
  attachmentUploaded: boolean;
}

/** What each review tool calls the file that a note belongs to. */
const FILE_KEYS = { flowpt: "versionId", iconik: "assetId", frameio: "fileId" } as const satisfies Record<
  AnnotationProvider,
  string
>;

const readAnnotations = record<SourceAnnotations>({
  annotations: listOf(
    record<SourceAnnotation>({
      id: given,
      mediaTimeSec: given,
      attachments: listOf(record<SourceAnnotationAttachment>({ id: given })),
    }),
  ),
});

/** Notes and comments of review tools. `fileId` is the file's id in the tool. */
export const annotationsApi = {
  async isWritebackEnabled(): Promise<boolean> {
    return (await getJson("/dam/annotations/writeback", record<{ enabled?: boolean }>())).enabled === true;
  },

  async postAnnotation(
    provider: AnnotationProvider,
    fileId: string,
    note: object,
    image: Blob | null,
  ): Promise<SavedAnnotation> {
    const form = new FormData();
    form.append("payload", JSON.stringify({ ...note, [FILE_KEYS[provider]]: fileId }));
    if (image) form.append("image", image, "annotation.png");
    const path = apiPath`/dam/${provider}/annotations`;
    return bodyOf(
      apiClient.post(path, form, damRequestConfig(provider)),
      record<SavedAnnotation>({ noteUrl: given }),
    );
  },

  async getSourceAnnotations(provider: AnnotationProvider, fileId: string): Promise<SourceAnnotations> {
    const path = apiPath`/dam/${provider}/source-annotations`;
    const params = { [FILE_KEYS[provider]]: fileId };
    return getJson(path, readAnnotations, { ...damRequestConfig(provider), params });
  },

  async getSourceAnnotationAttachment(
    provider: AnnotationProvider,
    attachmentId: string,
    params?: Record<string, string>,
  ): Promise<ArrayBuffer> {
    const path = apiPath`/dam/${provider}/source-annotations/attachments/${attachmentId}`;
    const config = { ...damRequestConfig(provider), params, responseType: "arraybuffer" } as const;
    return (await apiClient.get(path, config)).data as ArrayBuffer;
  },
};
