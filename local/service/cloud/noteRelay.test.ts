/*
 * Checks over sockets how drawings reach the page that saves them and how the tool's comments
 * reach the viewers. `presentation` builds the meeting and returns the connections with helpers
 * bound to its room, so each test calls it first. Events arrive some time after the call that
 * causes them. The tests therefore wait with `next`, an acknowledgement or `vi.waitFor` before
 * they read `heard`, which keeps the payloads by event name.
 */
import { expect, it, vi } from "vitest";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();

const IRIS = "iris@example.com";
/**
 * Passes as an image here, while the same payload labelled as HTML or SVG is refused: the type in
 * front decides.
 */
const IMAGE = "data:image/jpeg;base64,AAAA";
const LINE = { color: "#FF5733", width: 0.005, points: [[0.1, 0.2] as const, [0.3, 0.4] as const] };

/** Iris presents a file from Iconik, Mara and a guest watch, and Tess is in another meeting. */
async function presentation(lock: Record<string, unknown> = {}) {
  // Signs the person in and opens a page in the meeting, "m1" unless another is named.
  const inMeeting = async (who: string, meetingId = "m1") => (await person(who)).open({ meetingId });
  await inMeeting("noel@example.com");
  const viewer = await inMeeting("mara@example.com");
  const guest = await inMeeting("guest_kim");
  const outsider = await inMeeting("tess@harbour.example", "m2");
  await control().setPermissions("m1", IRIS, { canPresent: true });
  // Tess gets no such right. Mara and the guest need it, as each commit is checked against it.
  for (const who of ["mara@example.com", "guest_kim"]) {
    await control().setPermissions("m1", who, { canDraw: true });
  }
  await inMeeting(IRIS);
  // Without this, Iris couldn't register: the relay asks whether the presenter is connected to the
  // tool.
  await control().connectStorage(IRIS, "iconik");

  const iris = await person(IRIS);
  // A second connection of Iris beside her page in the meeting. This one presents, registers and
  // saves.
  const presenter = await iris.open({ clientKind: "desktop" });
  const damOptions = { damType: "iconik", assetId: "iconik-1", metadataDuration: 20 };
  // `lock` is spread last, so a test can add to the request or override it, as the one with
  // `drmEnabled` does.
  const roomId: string = (await iris.lock({ streamType: "dam", damOptions, ...lock })).body.video_room_id;
  presenter.socket.emit("publisher-ready", {});
  // The viewer has to see the stream before a test commits, or the commit could come too early and
  // be refused.
  await viewer.next("stream-started");
  const register = (from: typeof presenter, provider = "iconik") =>
    from.socket.emitWithAck("annotation-writeback-register", { roomId, provider });
  const commit = (from: typeof presenter, annotationId: string, imageDataUrl = IMAGE) =>
    from.socket.emitWithAck("annotation-commit", {
      streamId: roomId,
      annotationId,
      mediaTimeSec: 4,
      strokeCount: 1,
      strokes: [LINE],
      imageDataUrl,
    });
  const openSecondPage = () => iris.open({ meetingId: "m1" });
  return { viewer, guest, outsider, presenter, roomId, register, commit, openSecondPage };
}

it("carries a drawing to the page that saves it, and the outcome to its author alone", async () => {
  const { viewer, guest, outsider, presenter, roomId, register, commit } = await presentation();
  // Mara may draw, so this gets past the check of her rights and fails because no page has
  // registered yet.
  expect(await commit(viewer, "a0")).toEqual({ forwarded: false, reason: "writeback_disabled" });
  expect(await register(viewer)).toMatchObject({ ok: false });
  expect(await register(presenter, "frameio"), "the file comes from elsewhere").toMatchObject({ ok: false });
  expect(await register(presenter)).toEqual({ ok: true });
  await viewer.next("annotation-writeback-state");
  // Exactly one announcement: the two refused registrations told the viewers nothing.
  expect(viewer.heard["annotation-writeback-state"]).toEqual([
    { streamId: roomId, enabled: true, provider: "iconik" },
  ]);

  // Tess sits in "m2" and can't watch this room, which gives the same reason as a missing right to
  // draw.
  expect(await commit(outsider, "a1")).toEqual({ forwarded: false, reason: "no_draw_permission" });
  expect(await commit(viewer, "a1", "data:text/html;base64,AAAA")).toMatchObject({ reason: "invalid_image" });
  expect(await commit(viewer, "a1")).toEqual({ forwarded: true });
  await presenter.next("annotation-writeback-request");
  // The whole list is compared, so this also proves that neither refused commit for "a1" reached
  // the presenter.
  expect(presenter.heard["annotation-writeback-request"]).toMatchObject([
    {
      annotationId: "a1",
      streamId: roomId,
      mediaTimeSec: 4,
      strokes: [LINE],
      imageDataUrl: IMAGE,
      authorSocketId: viewer.socket.id,
      author: { email: "mara@example.com", isGuest: false },
    },
  ]);

  const outcome = { authorSocketId: viewer.socket.id, annotationId: "a1" };
  // The guest reports on a drawing that was never sent to that page for saving. The relay has to
  // ignore it.
  guest.socket.emit("annotation-writeback-result", {
    ...outcome,
    ok: true,
    noteUrl: "https://elsewhere.example",
  });
  // Messages of one socket arrive in order, so this acknowledgement shows that the guest's report
  // has been dealt with before the presenter sends the real one.
  await commit(guest, "a2");
  presenter.socket.emit("annotation-writeback-result", { ...outcome, ok: false, error: "The tool is down." });
  await viewer.next("annotation-writeback-result");
  expect(viewer.heard["annotation-writeback-result"]).toEqual([
    { provider: "iconik", ok: false, error: "The tool is down." },
  ]);
  // The guest has a drawing of its own under way, "a2", but the outcome named "a1".
  expect(guest.heard["annotation-writeback-result"]).toBeUndefined();

  await control().setPermissions("m1", "mara@example.com", { canDraw: false });
  // The right is read at each commit, so taking it away works on a page that is already open.
  expect(await commit(viewer, "a3")).toEqual({ forwarded: false, reason: "no_draw_permission" });
  presenter.socket.close();
  // Closing the last saving page turns saving off. The list also holds the earlier "enabled"
  // state, hence the look at the last entry.
  await vi.waitFor(() =>
    expect(guest.heard["annotation-writeback-state"]?.at(-1)).toMatchObject({ enabled: false }),
  );
});

it("goes on saving drawings when the presenter closes a second page", async () => {
  const { viewer, presenter, register, commit, openSecondPage } = await presentation();
  await register(presenter);
  const second = await openSecondPage();
  // Read before closing, because a socket.io client loses its id when it disconnects.
  const { id } = second.socket;
  // Now the second page is the one that saves, as the last to register. When it closes, the first
  // has to take over again.
  await register(second);
  second.socket.close();
  const isOpen = async () => (await control().listConnections()).some((one) => one.id === id);
  // Until the service has noticed the close, a commit would still go to the second page.
  await vi.waitFor(async () => expect(await isOpen()).toBe(false));
  expect(await commit(viewer, "a1")).toEqual({ forwarded: true });
  await presenter.next("annotation-writeback-request");
});

it("lets no frame of a protected file leave the meeting", async () => {
  const { viewer, presenter, register, commit } = await presentation({ drmEnabled: true });
  await register(presenter);
  // The viewer sends the image all the same. The drawing is accepted, and just the picture is left
  // out on the way.
  expect(await commit(viewer, "a1")).toEqual({ forwarded: true });
  await presenter.next("annotation-writeback-request");
  expect(presenter.heard["annotation-writeback-request"]?.[0]).not.toHaveProperty("imageDataUrl");
});

it("shows the tool's comments to those who may watch, and their images once they are there", async () => {
  const { viewer, outsider, presenter, roomId } = await presentation();
  const attachments = [{ id: "i1", name: "frame.jpg", viewable: true }];
  const annotations = [{ id: "c1", mediaTimeSec: 4, text: "Too dark", attachments }];
  const comments = { roomId, provider: "iconik", annotations, untimed: 0 };
  const publish = (from: typeof presenter) => from.socket.emitWithAck("source-annotations-publish", comments);
  const image = (attachmentId: string, dataUrl = IMAGE) =>
    presenter.socket.emitWithAck("source-annotations-image", { roomId, attachmentId, dataUrl });
  const view = (from: typeof presenter, attachmentId = "i1") =>
    from.socket.emitWithAck("source-annotations-image-get", { streamId: roomId, attachmentId });

  expect(await publish(viewer)).toMatchObject({ ok: false });
  expect(await publish(presenter)).toEqual({ ok: true });
  await viewer.next("source-annotations-state");
  expect(viewer.heard["source-annotations-state"]).toEqual([
    { streamId: roomId, provider: "iconik", annotations },
  ]);
  // No error, just an empty answer, so the outsider doesn't learn whether the room has comments.
  expect(await outsider.socket.emitWithAck("source-annotations-query", { streamId: roomId })).toEqual({});

  // The comment lists the image but the presenter hasn't delivered it. That differs from `{}`,
  // which means there is nothing to wait for.
  expect(await view(viewer)).toEqual({ pending: true });
  expect(await image("unknown")).toMatchObject({ ok: false });
  expect(await image("i1", "data:image/svg+xml;base64,AAAA")).toMatchObject({ ok: false });
  expect(await image("i1")).toEqual({ ok: true });
  expect(await view(viewer)).toEqual({ dataUrl: IMAGE });
  expect(await view(outsider)).toEqual({});

  presenter.socket.emit("source-annotations-clear", { roomId });
  // One state from publishing and one from clearing. Clearing has no acknowledgement to await, so
  // the test polls.
  await vi.waitFor(() => expect(viewer.heard["source-annotations-state"]).toHaveLength(2));
  expect(await view(viewer)).toEqual({});
});
