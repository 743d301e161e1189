/*
 * Runs two flows over one event channel, both kept by room. For drawings, a page registers as
 * saver, a checked commit goes to the last one registered, and an entry in `pending` leads the
 * result back to the author. For comments, the presenter publishes a list and then its images,
 * which viewers fetch one at a time. The state lives in maps in memory that the handlers share.
 * Changes are announced to the audience, and a page that comes later can query the present state.
 */
import { isDrmMediaPackageAsset } from "../../../web/analytics/drmAssets";
import type { SourceAnnotation } from "../../../web/api/annotationsApi";
import {
  AnnotationImage,
  AnnotationWritebackEvent,
  SourceAnnotationsEvent,
} from "../../../web/realtime/events/annotations";
import { type AnnotationProvider, DamType } from "../../../web/stores/vocabulary";
import type { Connection } from "../channel/eventChannel";
import type { Seat } from "../meeting/seats";
import type { Service } from "../service";
import type { Preparations } from "./preparations";

const MAX_COMMITS_PER_MINUTE = 20;
/** Shown images of one file. */
const MAX_IMAGES = 40;
/**
 * Sent in place of the real image while `sendsScriptedImages` is on. Its script leaves a mark on
 * `window`, which tells whether a page ran it.
 */
const SCRIPTED_IMAGE = `data:image/svg+xml;base64,${Buffer.from(
  '<svg xmlns="http://www.w3.org/2000/svg" width="320" height="180"><script>window.opened = true</script><rect width="320" height="180" fill="#c00"/></svg>',
).toString("base64")}`;

/**
 * `images` holds ids that `imagesOf` finds in `annotations`, and has fewer entries than that until
 * the presenter has delivered them.
 */
interface Comments {
  provider: AnnotationProvider;
  annotations: SourceAnnotation[];
  /** Data URLs by attachment. */
  images: Map<string, string>;
}

type RelayDeps = Pick<Service, "channel" | "meetings" | "storage"> & { preparations: Preparations };

/**
 * Carries drawings from viewers to the presenter's page, which saves them in the review tool, and the tool's
 * comments from there to the viewers.
 */
export function openNoteRelay({ channel, meetings, storage, preparations }: RelayDeps) {
  const { seats, streams, watching, book } = meetings;
  /** By room: the presenter's pages that can save its drawings. The last one does. */
  const savers = new Map<string, { connection: Connection; provider: AnnotationProvider }[]>();
  const saverOf = (roomId: string) => savers.get(roomId)?.at(-1);
  // A new list without this page. Both closing and registering again go through it, so a page
  // stands in a room's list once at most.
  const saversBut = (connection: Connection, roomId: string) =>
    (savers.get(roomId) ?? []).filter((saver) => saver.connection !== connection);
  /** Drawings that are being saved, by their id. */
  const pending = new Map<string, { saver: Connection; author: Connection; provider: AnnotationProvider }>();
  // By room. Closing the presenter's page leaves them in place; they go when they are cleared or
  // the seat ends.
  const comments = new Map<string, Comments>();
  // By connection id: the times, in milliseconds, of the commits that `isTooOften` let through.
  const commits = new Map<string, number[]>();
  // Handed out below and read at each event, so a switch takes effect while the relay is running.
  const faults = { deliversTwice: false, sendsScriptedImages: false };

  // The audience without those whom `watching` refuses at this moment, so a state isn't sent to a
  // page that has lost its access.
  const viewersOf = (seat: Seat) =>
    [...streams.audienceOf(seat)].filter((connection) => !watching.refusalFor(connection, seat));

  /** Why this page may not act for the room in the name of that tool. */
  function refusalFor({ caller }: Connection, roomId: string, provider: AnnotationProvider) {
    const seat = seats.byRoom(roomId);
    // A room without a seat ends here too: `seat?.userId` is then undefined and equals no caller's
    // id.
    if (seat?.userId !== caller.id) return "This room is not yours.";
    const { damType, assetId = "" } = seat.damOptions ?? {};
    // The file comes straight from the tool, or was prepared from it for MediaPackage. In the
    // second case the asset id names a channel, and `preparations` knows from which provider its
    // file came.
    const isFromTool =
      damType === provider ||
      (damType === DamType.MEDIAPACKAGE && preparations.sourceOfChannel(assetId)?.provider === provider);
    if (!isFromTool) return "This room doesn't show a file of that tool.";
    return storage.statusOf(caller.id, provider).authenticated
      ? undefined
      : "You are not connected to that tool.";
  }

  // ---- drawings on their way into the tool

  const savingState = (roomId: string) => {
    const provider = saverOf(roomId)?.provider;
    return { enabled: provider !== undefined, provider };
  };
  function announceSaving(roomId: string): void {
    const seat = seats.byRoom(roomId);
    for (const viewer of seat ? viewersOf(seat) : []) {
      viewer.send(AnnotationWritebackEvent.STATE, { streamId: roomId, ...savingState(roomId) });
    }
  }
  function stopSaving(roomId: string): void {
    // `delete` is false for a room without savers, which keeps the viewers from hearing the same
    // state again. It has to come first, as the announcement reads `savers`.
    if (savers.delete(roomId)) announceSaving(roomId);
  }
  channel.onClose((connection) => {
    for (const roomId of savers.keys()) {
      const others = saversBut(connection, roomId);
      // With savers A and B, closing B leaves [A], and A saves from then on. Saving is turned off
      // when nobody is left. Changing a Map during its own iteration is allowed.
      if (others.length > 0) savers.set(roomId, others);
      else stopSaving(roomId);
    }
    for (const [id, { saver, author }] of pending) {
      // Without the saver no result can come, and without the author there is nobody to tell.
      if (saver === connection || author === connection) pending.delete(id);
    }
    commits.delete(connection.id);
  });
  seats.onEnd(({ roomId }) => {
    savers.delete(roomId);
    comments.delete(roomId);
  });

  channel.on(AnnotationWritebackEvent.REGISTER, (connection, { roomId, provider }, acknowledge) => {
    const error = refusalFor(connection, roomId, provider);
    if (error) return acknowledge({ ok: false, error });
    // Registering again moves a page to the end: when A does so, [A, B] becomes [B, A], and A
    // saves.
    savers.set(roomId, [...saversBut(connection, roomId), { connection, provider }]);
    acknowledge({ ok: true });
    announceSaving(roomId);
  });
  channel.on(AnnotationWritebackEvent.UNREGISTER, ({ caller }, { roomId }) => {
    // Goes by person and not by page: another page of the same person can turn saving off, and for
    // the whole room.
    if (saverOf(roomId)?.connection.caller.id === caller.id) stopSaving(roomId);
  });
  // A page that may not watch gets the same answer as one in a room where nothing is saved.
  channel.on(AnnotationWritebackEvent.QUERY, (connection, { streamId }, acknowledge) =>
    acknowledge(watching.watchable(connection, streamId) ? savingState(streamId) : { enabled: false }),
  );

  // Checks and counts in one step, over the last 60 seconds. After 20 commits in seconds 0 to 19,
  // one at second 30 is refused; one at second 60 passes, as that of second 0 no longer counts. A
  // refused commit isn't recorded and so doesn't prolong the wait.
  function isTooOften({ id }: Connection): boolean {
    const recent = (commits.get(id) ?? []).filter((at) => at > Date.now() - 60_000);
    if (recent.length >= MAX_COMMITS_PER_MINUTE) return true;
    commits.set(id, [...recent, Date.now()]);
    return false;
  }

  channel.on(AnnotationWritebackEvent.COMMIT, (connection, commit, acknowledge) => {
    const refuse = (reason: string) => acknowledge({ forwarded: false, reason });
    // The image is taken out of `drawing`, so that spreading the rest below can't carry it past
    // the protection.
    const { streamId, annotationId, imageDataUrl, ...drawing } = commit;
    const seat = watching.watchable(connection, streamId);
    if (!seat || !book.rightsOf(connection).canDraw) return refuse("no_draw_permission");
    const saver = saverOf(streamId);
    if (!saver) return refuse("writeback_disabled");
    if (imageDataUrl !== undefined && !AnnotationImage.safeParse(imageDataUrl).success) {
      return refuse("invalid_image");
    }
    // Comes last because it counts the commit: one that is refused above uses up nothing.
    if (isTooOften(connection)) return refuse("rate_limited");

    const { id, name, email, kind } = connection.caller;
    // Entered before the request goes out, so that the result finds it.
    pending.set(annotationId, { saver: saver.connection, author: connection, provider: saver.provider });
    const isProtected =
      seat.drmEnabled ||
      seat.forensicWatermarkEnabled ||
      isDrmMediaPackageAsset(seat.damOptions?.assetId ?? "");
    // Both copies carry the same `annotationId`, so a page can tell that it has seen the drawing.
    // The first result removes the entry, and a second one is ignored.
    for (let copy = 0; copy < (faults.deliversTwice ? 2 : 1); copy++) {
      saver.connection.send(AnnotationWritebackEvent.REQUEST, {
        ...drawing,
        streamId,
        annotationId,
        // Whatever the viewer's page says, no frame of a protected file leaves the meeting.
        imageDataUrl: isProtected ? undefined : imageDataUrl,
        authorSocketId: connection.id,
        author: { name, email, isGuest: kind === "guest" },
        context: { meetingId: connection.query.meetingId, roomId: streamId, userId: id },
      });
    }
    acknowledge({ forwarded: true });
  });

  channel.on(AnnotationWritebackEvent.RESULT, (connection, result) => {
    const entry = pending.get(result.annotationId);
    // Only the page that got the drawing may report on it. An unknown or settled id has no entry
    // and ends here as well.
    if (entry?.saver !== connection) return;
    pending.delete(result.annotationId);
    // Just these fields are passed on; whatever else the page reports, such as `noteUrl`, stays
    // here.
    entry.author.send(AnnotationWritebackEvent.RESULT, {
      provider: entry.provider,
      ok: result.ok,
      error: result.ok ? undefined : result.error,
    });
  });

  // ---- the tool's comments on their way to the viewers

  const commentState = (roomId: string) => {
    // Without comments both fields are undefined. That is how viewers learn that the list was
    // cleared.
    const { provider, annotations } = comments.get(roomId) ?? {};
    return { provider, annotations };
  };
  function announceComments(roomId: string): void {
    const seat = seats.byRoom(roomId);
    for (const viewer of seat ? viewersOf(seat) : []) {
      viewer.send(SourceAnnotationsEvent.STATE, { streamId: roomId, ...commentState(roomId) });
    }
  }
  // Ids of the viewable attachments, in the order of the comments. The limit is applied last: of
  // 45 viewable images, the final five can be neither delivered nor fetched. Publishing, delivery
  // and fetching share this function and so agree on which ids count.
  const imagesOf = (annotations: SourceAnnotation[]) =>
    annotations
      .flatMap(({ attachments }) => attachments.flatMap(({ id, viewable }) => (viewable ? [id] : [])))
      .slice(0, MAX_IMAGES);

  channel.on(SourceAnnotationsEvent.PUBLISH, (connection, { roomId, provider, annotations }, acknowledge) => {
    const error = refusalFor(connection, roomId, provider);
    if (error) return acknowledge({ ok: false, error });
    // Images that have already arrived are kept if the new list still names them, so republishing
    // doesn't send viewers back to "pending". The others are dropped with the old entry.
    const known = comments.get(roomId)?.images ?? new Map<string, string>();
    const images = new Map(
      imagesOf(annotations).flatMap((id) => {
        const image = known.get(id);
        return image ? [[id, image] as const] : [];
      }),
    );
    comments.set(roomId, { provider, annotations, images });
    acknowledge({ ok: true });
    announceComments(roomId);
  });
  channel.on(SourceAnnotationsEvent.IMAGE, ({ caller }, { roomId, attachmentId, dataUrl }, acknowledge) => {
    // Any page of the presenter may deliver, not just the one that published.
    const published = seats.byRoom(roomId)?.userId === caller.id ? comments.get(roomId) : undefined;
    if (!published || !imagesOf(published.annotations).includes(attachmentId)) {
      return acknowledge({ ok: false, error: "This image belongs to no published comment." });
    }
    published.images.set(attachmentId, dataUrl);
    acknowledge({ ok: true });
  });
  channel.on(SourceAnnotationsEvent.CLEAR, ({ caller }, { roomId }) => {
    // Clearing a room that has no comments announces nothing, since `delete` is then false.
    if (seats.byRoom(roomId)?.userId !== caller.id || !comments.delete(roomId)) return;
    announceComments(roomId);
  });
  channel.on(SourceAnnotationsEvent.QUERY, (connection, { streamId }, acknowledge) =>
    acknowledge(watching.watchable(connection, streamId) ? commentState(streamId) : {}),
  );
  channel.on(SourceAnnotationsEvent.IMAGE_GET, (connection, { streamId, attachmentId }, acknowledge) => {
    const published = watching.watchable(connection, streamId) ? comments.get(streamId) : undefined;
    // An id that isn't listed gets an empty answer, while a listed one without its image gets
    // `pending`, so that the page can ask again.
    if (!published || !imagesOf(published.annotations).includes(attachmentId)) return acknowledge({});
    // The fault also answers for a listed image that hasn't been delivered yet.
    const dataUrl = faults.sendsScriptedImages ? SCRIPTED_IMAGE : published.images.get(attachmentId);
    acknowledge(dataUrl ? { dataUrl } : { pending: true });
  });

  return { faults };
}
