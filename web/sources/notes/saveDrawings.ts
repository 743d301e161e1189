import { annotationsApi } from "../../api/annotationsApi";
import { delay } from "../../lib/delay";
import { formatMediaTimecode } from "../../lib/formatters";
import {
  AnnotationWritebackEvent,
  type AnnotationWritebackRequest,
  type AnnotationWritebackResult,
  annotationAcks,
  annotationEvents,
  COMMIT_DELAY_MS,
} from "../../realtime/events/annotations";
import { hear } from "../../realtime/hear";
import { requestReply } from "../../realtime/requestReply";
import { connectedSocket, getSocket, onEachConnection } from "../../realtime/socket";
import { heldRoomAtom, publisherRoomIdAtom } from "../../stores/activityState";
import { userAtom } from "../../stores/identityState";
import { atom, sharedStore } from "../../stores/sharedStore";
import { ANNOTATION_PROVIDER_NAMES, type AnnotationProvider } from "../../stores/vocabulary";
import { ToastCloseButton } from "../../ui/ToastBody";
import { toast } from "../../ui/toast";
import {
  type AnnotationTarget,
  annotationTargetAtom,
  annotationWritebackEnabledAtom,
} from "./annotationTarget";
import { annotationSaveErrorText } from "./noteErrors";
import { dataUrlToPngBlob } from "./noteImages";
import { withDamTokenRefresh } from "./withDamTokenRefresh";

const REGISTER_ATTEMPTS = 5;
const REGISTER_RETRY_MS = 3000;
const REGISTER_REPLY_MS = 5000;

const savedListeners = new Set<() => void>();

/** Calls back whenever a drawing was saved. Returns the unsubscribe function. */
export function onAnnotationWritebackSaved(listener: () => void): () => void {
  savedListeners.add(listener);
  return () => void savedListeners.delete(listener);
}

let endRegistration: ReturnType<typeof setTimeout> | undefined;

/** Tells the service, on every connection, that this room's drawings are saved in the provider. */
export function registerForDrawings(
  { roomId, provider }: { roomId: string; provider: AnnotationProvider },
  signal: AbortSignal,
): void {
  async function register(connection: AbortSignal): Promise<void> {
    for (let attempt = 1; attempt <= REGISTER_ATTEMPTS && !connection.aborted; attempt++) {
      const reply = await requestReply(
        AnnotationWritebackEvent.REGISTER,
        { roomId, provider },
        { reply: annotationAcks.presenter, timeoutMs: REGISTER_REPLY_MS },
      );
      if (reply?.ok) return;
      if (reply) console.warn("[AnnotationWriteback] register refused:", reply.error);
      else console.warn("[AnnotationWriteback] register timed out");
      await delay(REGISTER_RETRY_MS);
    }
  }
  clearTimeout(endRegistration);
  const stopRegistering = onEachConnection((connection) => void register(connection.signal));
  signal.addEventListener("abort", () => {
    stopRegistering();
    const unregister = () => connectedSocket()?.emit(AnnotationWritebackEvent.UNREGISTER, { roomId });
    // When another file follows, the last drawing on this one is still to come.
    if (sharedStore.get(annotationWritebackEnabledAtom)) {
      endRegistration = setTimeout(unregister, COMMIT_DELAY_MS);
    } else unregister();
  });
}

/** Also known to later connections: a request that is delivered again must not write a second note. */
const handledIds = new Set<string>();
/** One after the other, so that the notes stand in the tool as they were drawn. */
let latest: Promise<void> = Promise.resolve();

/** Null while the room may show another file than this page. */
const shownFileAtom = atom((get) => {
  if (get(heldRoomAtom)?.former) return null;
  const { provider, assetId } = get(annotationTargetAtom) ?? {};
  return `${provider}:${assetId}`;
});

/** A request names no file: what comes soon after a switch was drawn on the file before. */
function followShownFiles() {
  const readShown = () => ({
    key: sharedStore.get(shownFileAtom),
    target: sharedStore.get(annotationTargetAtom),
  });
  let shown = { ...readShown(), since: Number.NEGATIVE_INFINITY };
  let former: AnnotationTarget | null = null;
  let switchingSince = 0;
  const isLong = (since: number) => performance.now() - since >= COMMIT_DELAY_MS;
  const stop = sharedStore.sub(shownFileAtom, () => {
    const next = readShown();
    if (next.key === null) switchingSince = performance.now();
    if (next.key === null || next.key === shown.key) return;
    // Of two files that followed each other this soon, either may be meant.
    former = isLong(shown.since) ? shown.target : null;
    shown = { ...next, since: performance.now() };
  });
  return {
    stop,
    drawnOn(): AnnotationTarget | null {
      if (sharedStore.get(shownFileAtom) !== null) return isLong(shown.since) ? shown.target : former;
      return isLong(shown.since) && !isLong(switchingSince) ? shown.target : null;
    },
  };
}

/** Saves the drawings that the service hands to this page. Returns the unsubscribe function. */
export function saveRequestedDrawings(): () => void {
  const files = followShownFiles();
  const stopListening = hear(annotationEvents, {
    [AnnotationWritebackEvent.REQUEST]: (request) => {
      if (handledIds.has(request.annotationId)) return;
      handledIds.add(request.annotationId);
      // Now: by the time its turn comes, the room may show another file.
      const isOwnRoom = request.streamId === sharedStore.get(publisherRoomIdAtom);
      const target = isOwnRoom ? files.drawnOn() : null;
      latest = latest.then(async () => {
        const outcome = await saveDrawing(request, target);
        const { authorSocketId, annotationId } = request;
        const result: AnnotationWritebackResult = { authorSocketId, annotationId, ...outcome };
        getSocket()?.emit(AnnotationWritebackEvent.RESULT, result);
      });
    },
  });
  return () => {
    files.stop();
    stopListening();
  };
}

type Outcome = { ok: true; noteUrl: string } | { ok: false; error: string };

async function saveDrawing(
  request: AnnotationWritebackRequest,
  target: AnnotationTarget | null,
): Promise<Outcome> {
  if (!target) return { ok: false, error: "The presenter is no longer streaming this file." };
  const name = ANNOTATION_PROVIDER_NAMES[target.provider];
  const origin = `${signatureOf(request.author).name} @ ${formatMediaTimecode(request.mediaTimeSec)}`;
  try {
    const { noteUrl, attachmentUploaded } = await saveAnnotationToProvider(target, request);
    for (const listener of savedListeners) listener();
    const isImageLost = Boolean(request.imageDataUrl) && !attachmentUploaded;
    toast.info(
      `Annotation saved to ${name}`,
      `${origin}${isImageLost ? " — saved without the frame image" : ""}`,
    );
    return { ok: true, noteUrl };
  } catch (failure) {
    const error = annotationSaveErrorText(failure, target.provider);
    const words = (request.texts ?? []).map(({ text }) => `“${text}”`).join(" ");
    toast.action(`Could not save annotation to ${name}`, {
      message: [error, origin, words].filter(Boolean).join("\n"),
      autoClose: false,
      closeButton: ToastCloseButton,
      group: `annotation-not-saved:${request.annotationId}`,
      actions: [{ label: "Try again", onClick: () => void saveDrawing(request, target) }],
    });
    return { ok: false, error };
  }
}

/** Nobody has checked a guest's name and address, and the tool shows only the name. */
const signatureOf = ({ name, email, isGuest }: AnnotationWritebackRequest["author"]) =>
  isGuest ? { name: `${name} (guest)`, isGuest } : { name, email, isGuest };

async function saveAnnotationToProvider(target: AnnotationTarget, request: AnnotationWritebackRequest) {
  const { mediaTimeSec, strokeCount, author, context, strokes, texts, imageDataUrl } = request;
  const streamerName = sharedStore.get(userAtom)?.name;
  const note = {
    mediaTimeSec,
    strokeCount,
    author: signatureOf(author),
    context: { ...context, streamName: target.streamName, streamerName },
    strokes,
    texts,
  };
  const image = imageDataUrl ? await dataUrlToPngBlob(imageDataUrl) : null;
  return withDamTokenRefresh(target.provider, () =>
    annotationsApi.postAnnotation(target.provider, target.assetId, note, image),
  );
}
