import type { SourceAnnotations } from "../../api/annotationsApi";
import { annotationsApi } from "../../api/annotationsApi";
import { annotationAcks, SourceAnnotationsEvent } from "../../realtime/events/annotations";
import { requestReply } from "../../realtime/requestReply";
import { connectedSocket, getSocket, onEachConnection } from "../../realtime/socket";
import { ANNOTATION_PROVIDER_NAMES } from "../../stores/vocabulary";
import { toast } from "../../ui/toast";
import { type AnnotationTarget, SEEN_BY_ALL_TEXT } from "./annotationTarget";
import { requestErrorText } from "./noteErrors";
import { attachmentToJpegDataUrl } from "./noteImages";
import { onAnnotationWritebackSaved } from "./saveDrawings";
import { withDamTokenRefresh } from "./withDamTokenRefresh";

const REPUBLISH_MS = 15_000;
/** The tool lists a note a while after it was saved. */
const AFTER_SAVE_MS = [1500, 8000];
const REPLY_MS = 10_000;
const MAX_SHARED_IMAGES = 40;
const MAX_IMAGE_FAILURES = 3;

const ACKNOWLEDGED = { reply: annotationAcks.presenter, timeoutMs: REPLY_MS };

/** The images that viewers may see, in the order of the comments. */
export const flattenViewableAttachments = ({ annotations }: Pick<SourceAnnotations, "annotations">) =>
  annotations
    .flatMap(({ id: commentId, attachments }) =>
      attachments.filter(({ viewable }) => viewable).map(({ id, name }) => ({ id, name, commentId })),
    )
    .slice(0, MAX_SHARED_IMAGES);

/** Keeps the tool's comments on a file, and their images, in the room until the signal ends it. */
export function shareComments(
  roomId: string,
  { provider, assetId }: AnnotationTarget,
  signal: AbortSignal,
): void {
  const name = ANNOTATION_PROVIDER_NAMES[provider];
  const sharedImages = new Set<string>();
  const imageFailures = new Map<string, number>();
  let published: string | null = null;
  let hasAnnounced = false;
  let hasFailed = false;
  let isRunning = false;
  let isDueAgain = false;

  async function refresh(): Promise<void> {
    if (signal.aborted || !connectedSocket()) return;
    isDueAgain = isRunning;
    if (isRunning) return;
    isRunning = true;
    await publishComments();
    isRunning = false;
    if (isDueAgain) await refresh();
  }

  async function publishComments(): Promise<void> {
    let comments: SourceAnnotations;
    try {
      comments = await withDamTokenRefresh(provider, () =>
        annotationsApi.getSourceAnnotations(provider, assetId),
      );
    } catch (error) {
      const text = requestErrorText(error);
      console.warn(`[SourceAnnotations] could not read ${name} comments: ${text}`);
      // It is tried again and again.
      if (!hasAnnounced && !hasFailed && !signal.aborted)
        toast.error(`Could not load ${name} comments`, text);
      hasFailed = true;
      return;
    }
    if (signal.aborted) return;
    const text = JSON.stringify(comments);
    if (text !== published) {
      const reply = await requestReply(
        SourceAnnotationsEvent.PUBLISH,
        { roomId, provider, ...comments },
        ACKNOWLEDGED,
      );
      if (signal.aborted) return;
      if (!reply?.ok) {
        return console.warn(`[SourceAnnotations] publish refused: ${reply ? reply.error : "no answer"}`);
      }
      if (!hasAnnounced) announce(name, comments);
      hasAnnounced = true;
      published = text;
    }
    await shareImages(comments);
  }

  async function shareImages(comments: SourceAnnotations): Promise<void> {
    // Frame.io keeps its images to itself.
    if (provider === "frameio") return;
    const candidates = flattenViewableAttachments(comments);
    const listed = new Set(candidates.map(({ id }) => id));
    for (const id of sharedImages) if (!listed.has(id)) sharedImages.delete(id);
    for (const image of candidates) {
      if (sharedImages.has(image.id) || (imageFailures.get(image.id) ?? 0) >= MAX_IMAGE_FAILURES) continue;
      try {
        await shareImage(image);
        sharedImages.add(image.id);
        imageFailures.delete(image.id);
      } catch (error) {
        if (signal.aborted) return;
        imageFailures.set(image.id, (imageFailures.get(image.id) ?? 0) + 1);
        console.warn(
          `[SourceAnnotations] attachment ${image.id} (${image.name}) not shared: ${requestErrorText(error)}`,
        );
      }
      if (signal.aborted) return;
    }
  }

  async function shareImage(image: { id: string; commentId: string }): Promise<void> {
    const query = provider === "iconik" ? { assetId, commentId: image.commentId } : undefined;
    const bytes = await withDamTokenRefresh(provider, () =>
      annotationsApi.getSourceAnnotationAttachment(provider, image.id, query),
    );
    const dataUrl = await attachmentToJpegDataUrl(bytes);
    signal.throwIfAborted();
    if (!dataUrl) throw new Error("could not decode the image");
    const body = { roomId, attachmentId: image.id, dataUrl };
    const reply = await requestReply(SourceAnnotationsEvent.IMAGE, body, ACKNOWLEDGED);
    if (!reply?.ok) throw new Error(`server refused it: ${reply?.error || "no reason"}`);
  }

  const refreshNow = () => void refresh();
  /** Behind a new connection the service may have started anew, and lost what it was told. */
  const stopFollowing = onEachConnection(() => {
    published = null;
    sharedImages.clear();
    refreshNow();
  });
  const afterSave = new Set<ReturnType<typeof setTimeout>>();
  const stopListening = onAnnotationWritebackSaved(() => {
    for (const delayMs of AFTER_SAVE_MS) afterSave.add(setTimeout(refreshNow, delayMs));
  });
  const timer = setInterval(refreshNow, REPUBLISH_MS);
  signal.addEventListener("abort", () => {
    clearInterval(timer);
    for (const timeout of afterSave) clearTimeout(timeout);
    stopListening();
    stopFollowing();
    // Also during an outage: the service keeps the comments, and the socket delivers this when it is back.
    getSocket()?.emit(SourceAnnotationsEvent.CLEAR, { roomId });
  });
}

function announce(name: string, { annotations, untimed }: SourceAnnotations): void {
  const count = annotations.length;
  const title =
    count > 0
      ? `Showing ${count} ${name} comment${count === 1 ? "" : "s"} on the timeline`
      : `No timed ${name} comments on this file yet`;
  const rest = `${untimed} without a time on the media ${untimed === 1 ? "is" : "are"} not shown.`;
  toast.info(title, [count > 0 && SEEN_BY_ALL_TEXT, untimed > 0 && rest].filter(Boolean).join(" "));
}
