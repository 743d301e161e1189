import { useEffect, useState } from "react";
import { delay } from "../../../lib/delay";
import { annotationAcks, SourceAnnotationsEvent } from "../../../realtime/events/annotations";
import { requestReply } from "../../../realtime/requestReply";
import { connectedSocket } from "../../../realtime/socket";

const RETRY_MS = 2000;
const LAST_ATTEMPT = 15;
const REPLY_MS = 8000;

export type CommentImage =
  { status: "loading" } | { status: "unavailable" } | { status: "ready"; dataUrl: string };

/** Images that this page has received, by room and attachment. */
const images = new Map<string, string>();

/** Resolves with the image's data URL once the presenter has shared it; with null when it can't be had. */
async function loadCommentImage(
  streamId: string,
  attachmentId: string,
  signal: AbortSignal,
): Promise<string | null> {
  for (let attempt = 0; attempt <= LAST_ATTEMPT; attempt++) {
    if (attempt > 0) await delay(RETRY_MS, signal);
    if (!connectedSocket()) continue;
    const reply = await requestReply(
      SourceAnnotationsEvent.IMAGE_GET,
      { streamId, attachmentId },
      { reply: annotationAcks[SourceAnnotationsEvent.IMAGE_GET], timeoutMs: REPLY_MS },
    );
    if (reply?.dataUrl) return reply.dataUrl;
    if (!reply?.pending) return null;
  }
  return null;
}

export function useSourceAnnotationImage(streamId: string, attachmentId: string): CommentImage {
  const key = `${streamId}:${attachmentId}`;
  const [failedKey, setFailedKey] = useState<string | null>(null);
  const [, setLoadedKey] = useState<string | null>(null);
  const dataUrl = images.get(key);

  useEffect(() => {
    if (images.has(key)) return;
    const unmount = new AbortController();
    const { signal } = unmount;
    const load = async () => {
      const loaded = await loadCommentImage(streamId, attachmentId, signal);
      if (loaded) images.set(key, loaded);
      if (signal.aborted) return;
      if (loaded) setLoadedKey(key);
      else setFailedKey(key);
    };
    // Only the unmount ends the wait between two attempts.
    load().catch(() => {});
    return () => unmount.abort();
  }, [key, streamId, attachmentId]);

  if (dataUrl) return { status: "ready", dataUrl };
  return { status: failedKey === key ? "unavailable" : "loading" };
}
