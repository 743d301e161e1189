import {
  rememberPlaybackMode,
  rememberSourceMedia,
  rememberStorageOwners,
} from "../analytics/damPublishProps";
import { currentSocketId } from "../stores/socketIdentity";
import type { SourceMediaDescriptor } from "../stores/sourceMedia";
import type { PlaybackMode } from "../stores/vocabulary";
import { isApiError } from "./errors";
import { postJson } from "./jsonRequests";
import { optionalFields } from "./readJson";

export type UploadedSourceMedia = SourceMediaDescriptor & { videoTranscoded?: boolean };

export interface HlsUploadCompletion {
  assetId: string;
  totalSegments: number;
  /** Seconds. */
  duration: number;
  fileName: string;
  fileSize: number;
  drmEnabled?: boolean;
  socketId?: string;
  sourceMedia?: UploadedSourceMedia | null;
}

export interface HlsUploadResult {
  s3Key?: string;
  isCustomerBucket?: boolean;
  playbackMode?: PlaybackMode;
}

const PATH = "/dam/hls/complete";

/** A service that does not know some fields of a body refuses it and names them. */
export function isUnknownFieldRejection(error: unknown, fieldNames: readonly string[]): boolean {
  if (!isApiError(error) || error.response?.status !== 400) return false;
  const { message } = error.response.data ?? {};
  const texts = (Array.isArray(message) ? message : [message]).filter((text) => typeof text === "string");
  return texts.some((text) => ["should not exist", ...fieldNames].some((part) => text.includes(part)));
}

export async function completeHLSUpload(request: HlsUploadCompletion): Promise<HlsUploadResult> {
  const { sourceMedia, ...upload } = request;
  const body = { ...upload, socketId: upload.socketId ?? currentSocketId() };
  const mediaFields = Object.keys(sourceMedia ?? {});
  const { videoTranscoded: _, ...media } = sourceMedia ?? {};
  rememberSourceMedia(upload.assetId, media);

  const send = (fields: object) => postJson(PATH, fields, optionalFields<HlsUploadResult>);
  let answer: HlsUploadResult;
  try {
    answer = await send({ ...body, ...sourceMedia });
  } catch (error) {
    if (mediaFields.length === 0 || !isUnknownFieldRejection(error, mediaFields)) throw error;
    answer = await send(body);
  }

  const keys = [upload.assetId, answer.s3Key];
  rememberStorageOwners(keys.map((s3Key) => ({ s3Key, isCustomerBucket: answer.isCustomerBucket })));
  rememberPlaybackMode(keys, answer.playbackMode);
  rememberSourceMedia(answer.s3Key, media);
  return answer;
}
