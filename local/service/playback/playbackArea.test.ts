/*
 * Runs shared playback against a test service with real socket clients. Each test first calls
 * presentation, which brings the people into their meetings, starts a stream and returns the
 * connections with a helper for playback commands. The tests then act through sockets or HTTP and
 * judge by the replies and by heard, the events a connection has collected. Since many events have
 * no reply, they wait for a later event before looking at the result.
 */
import { expect, it, vi } from "vitest";
import type { PlaybackRecordReply } from "../../../web/realtime/events/playback";
import { setUpTestService } from "../testService";

const { person, control, restart } = setUpTestService();

/** Noel is the meeting's admin, Iris presents "My clip.mp4" from her console, Mara and a guest watch. */
async function presentation(lock: Record<string, unknown> = {}) {
  const inMeeting = async (who: string, meetingId = "m1") => (await person(who)).open({ meetingId });
  const admin = await inMeeting("noel@example.com");
  const viewer = await inMeeting("mara@example.com");
  const guest = await inMeeting("guest_kim");
  const outsider = await inMeeting("tess@harbour.example", "m2");
  // Presenting needs this permission in the meeting, so it is given before Iris joins and takes
  // the seat.
  await control().setPermissions("m1", "iris@example.com", { canPresent: true });
  await inMeeting("iris@example.com");
  // The first file is the one presented; the second exists so that tests can switch to it.
  for (const name of ["My clip.mp4", "Other.mov"]) await control().addLocalFile("iris@example.com", name, {});

  const iris = await person("iris@example.com");
  // Opened without a meetingId: the console publishes but is in no meeting, which a later test
  // relies on when it counts records.
  const presenter = await iris.open({ clientKind: "desktop" });
  // Makes the first record start paused at 4 seconds, the position later tests expect.
  const playbackState = { action: "pause", videoTime: 4 };
  const damOptions = { damType: "local", assetId: "My clip.mp4", metadataDuration: 20, playbackState };
  // The overrides come last, so a test can replace both the stream type and the file options.
  const roomId: string = (await iris.lock({ streamType: "dam", damOptions, ...lock })).body.video_room_id;
  presenter.socket.emit("publisher-ready", {});
  // Waits until the stream has reached the meeting; commands sent earlier could find no room.
  await viewer.next("stream-started");
  // Adds the protocol version and the room to a command and resolves with the service's
  // acknowledgement.
  const send = (from: typeof admin, command: object): Promise<PlaybackRecordReply> =>
    from.socket.emitWithAck("playback-command", { v: 1, roomId, ...command });
  return { admin, viewer, guest, outsider, presenter, iris, roomId, send };
}

it("keeps a presentation over a restart, with its pin, its marks and who may control it", async () => {
  // Builds up state of each kind first, then restarts and checks that it is all still there.
  const { admin, viewer, presenter, iris, roomId, send } = await presentation();
  await send(admin, { action: "play" });
  admin.socket.emit("pin-room", { roomId });
  admin.socket.emit("draw-stroke", {
    streamId: roomId,
    stroke: { id: "mark", points: [{ x: 0, y: 1 }], ttl: 0, createdAt: 0 },
  });
  // Pin and stroke are sent without acknowledgement, so the stroke's arrival at the viewer is the
  // sign that the service has dealt with it.
  await viewer.next("draw-stroke");
  expect(await viewer.socket.emitWithAck("playback-control-request", { roomId })).toEqual({ ok: true });
  await admin.next("playback-control-request");
  // The whole request is kept because the decision has to repeat its requestId, roomId and userId.
  const request = admin.heard["playback-control-request"]?.[0] as object;
  await admin.socket.emitWithAck("playback-control-decision", { ...request, decision: "allow" });
  const { record } = await send(viewer, { action: "sync" });

  await restart();
  // heard still holds the events from before the restart, so the second sync is the one that
  // follows the reconnection.
  await vi.waitFor(() => expect(viewer.heard["streams-sync"]).toHaveLength(2));
  expect(viewer.heard["streams-sync"]?.at(-1)).toMatchObject({ streams: [{ roomId }] });
  // One pin was heard live and one was sent again after the restart.
  expect(viewer.heard["pin-room"]).toHaveLength(2);
  expect((await send(viewer, { action: "sync" })).record).toEqual(record);
  expect((await control().listPlaybackRecords(roomId)).at(-1)).toEqual(record);
  // Mara is no admin, so this pause succeeds only if her grant was kept.
  expect(await send(viewer, { action: "pause" })).toMatchObject({ ok: true });
  viewer.socket.emit("viewer-stream-state", { roomId, state: "playing" });
  // The stored marks are sent once the viewer reports that the stream is playing.
  await viewer.next("sync-strokes");
  presenter.socket.emit("publisher-heartbeat", {});
  await iris.ask("POST", "/meeting/release-publisher-seat", { expectedRoomId: roomId });
  await viewer.next("stream-stopped");
  // The second restart shows the opposite case: a released seat must not come back from storage.
  await restart();
  expect(await control().listSeats()).toEqual([]);
});

it("takes commands from the presenter and the meeting's admins only", async () => {
  const { admin, viewer, guest, outsider, presenter, roomId, send } = await presentation();
  const forbidden = { ok: false, reason: "forbidden" };
  // Being in the meeting is not enough to steer. The outsider, in another meeting, may not even
  // read the record, as the next check shows, while the guest may.
  for (const sender of [viewer, guest, outsider])
    expect(await send(sender, { action: "play" })).toEqual(forbidden);
  expect(await send(outsider, { action: "sync" })).toEqual(forbidden);
  // Admins may play and pause, but choosing another file stays with the presenter.
  expect(await send(admin, { action: "switch", damType: "local", assetId: "Other.mov" })).toEqual(forbidden);
  const { record } = await send(guest, { action: "sync" });
  // Version 1 at position 4 also proves that the refused commands changed nothing.
  expect(record).toMatchObject({
    assetId: "My_clip",
    version: 1,
    state: "paused",
    anchorPos: 4,
    duration: 20,
  });

  // A command meant for another epoch is refused, and the reply carries the current record so that
  // the sender can catch up.
  expect(await send(admin, { action: "play", epoch: 1 })).toEqual({
    ok: false,
    reason: "epoch_mismatch",
    record,
  });
  // An outdated baseVersion does not stop the command. The step makes version 2 at 7 seconds, and
  // the presenter's play makes version 3 from the same position.
  await send(admin, { action: "pause", pauseAtFileTime: 7, step: "forward", baseVersion: 0 });
  expect((await send(presenter, { action: "play" })).record).toMatchObject({ version: 3, anchorPos: 7 });
  // The step is announced as "forward" rather than as a pause, and the refused commands leave no
  // activity.
  await vi.waitFor(() =>
    expect(guest.heard["playback-activity"]).toMatchObject([
      { action: "forward", actorUserName: "Noel Akers", position: 7 },
      { action: "play", actorUserId: "user_iris" },
    ]),
  );
  expect(presenter.heard["playback-record"], "the console is in no meeting").toHaveLength(3);
  expect(outsider.heard["playback-record"]).toBeUndefined();

  // Someone who starts watching now gets the current state, play from 7, not the paused start at
  // 4.
  viewer.socket.emit("watch-stream", { roomId });
  await viewer.next("stream-ready");
  const manifestUrls = { high: "/dam/user_iris/My_clip/hls/clear/master.m3u8" };
  expect(viewer.heard["stream-ready"]).toMatchObject([
    {
      damMetadata: {
        manifestUrls,
        mode: "remux",
        duration: 20,
        playbackState: { action: "play", videoTime: 7 },
      },
    },
  ]);
});

it("lets a viewer steer once an admin has allowed it, and only while one meeting sees the stream", async () => {
  const { admin, viewer, guest, outsider, iris, roomId, send } = await presentation();
  type Page = typeof admin;
  const ask = (from: Page) => from.socket.emitWithAck("playback-control-request", { roomId });
  const sync = (from: Page) => from.socket.emitWithAck("playback-control-sync");
  const mayPlay = async () => (await send(viewer, { action: "play" })).ok;
  // Promise.all keeps the order of the senders, so the reasons below belong to the guest, the
  // outsider and the admin.
  const refusals = await Promise.all([guest, outsider, admin].map(ask));
  expect(refusals.map(({ reason }) => reason)).toEqual(["forbidden", "stream_gone", "already_allowed"]);

  // Runs one request through to its decision, with the refusals that surround it.
  async function askAndDecide(decision: string) {
    await ask(viewer);
    const [request] = (await sync(admin)).pending;
    expect(request).toMatchObject({ roomId, userId: "user_mara" });
    // Pending requests are listed for admins, so the viewer does not see even her own.
    expect((await sync(viewer)).pending).toEqual([]);
    const decide = (from: Page) =>
      from.socket.emitWithAck("playback-control-decision", { ...request, decision });
    // Awaited in turn: the viewer cannot decide for herself, the admin's first answer counts, and
    // the second finds the request gone.
    expect([await decide(viewer), await decide(admin), await decide(admin)]).toEqual([
      { ok: false, reason: "forbidden" },
      { ok: true },
      { ok: false, reason: "already_handled" },
    ]);
  }
  // Declining first shows that it gives no control and does not bar the next request.
  await askAndDecide("decline");
  expect(await mayPlay()).toBe(false);
  await askAndDecide("allow");
  expect(await mayPlay()).toBe(true);
  expect((await sync(viewer)).granted).toEqual([roomId]);
  expect(guest.heard["playback-control-request"]).toBeUndefined();

  await control().setPermissions("m2", "iris@example.com", { canPresent: true });
  // Iris may now present in m2 as well, so joining it makes her stream live in two meetings.
  await iris.open({ meetingId: "m2" });
  await viewer.next("playback-control-availability");
  // The grant from before is gone, and a new request is refused while both meetings see the
  // stream.
  expect(await mayPlay()).toBe(false);
  expect(await ask(viewer)).toEqual({ ok: false, reason: "multi_meeting" });
  // Takes the stream out of m2 again. The room is available once more, but the former grant stays
  // cleared.
  await control().setPermissions("m2", "iris@example.com", { canPresent: false });
  expect(await sync(viewer)).toMatchObject({ granted: [], unavailable: [] });
});

it("announces a switch before its record, refuses an unknown file, and removes the record with the seat", async () => {
  const { viewer, presenter, iris, roomId, send } = await presentation();
  const first = (await send(viewer, { action: "sync" })).record?.epoch ?? 0;
  const order: string[] = [];
  // Collects the names of the file and playback events in order of arrival, which heard, grouped
  // by name, cannot show.
  viewer.socket.onAny((event) => /^(dam|playback)-/.test(event) && order.push(event));

  // The failed switch reaches the presenter as an error; the order checked at the end shows that
  // the viewer heard nothing of it.
  const refusal = await send(presenter, { action: "switch", damType: "local", assetId: "gone.mp4" });
  expect(refusal).toEqual({ ok: false, reason: "refused", code: "switch_failed" });
  expect(presenter.heard["playback-error"]).toMatchObject([{ roomId, assetId: "gone.mp4" }]);
  const { record } = await send(presenter, { action: "switch", damType: "local", assetId: "Other.mov" });
  // Another file gets a fresh record: version 1 again, paused at 0, under a higher epoch.
  expect(record).toMatchObject({ assetId: "Other", version: 1, state: "paused", anchorPos: 0 });
  expect(record?.epoch).toBeGreaterThan(first);

  await iris.ask("POST", "/meeting/release-publisher-seat");
  await viewer.next("playback-record-removed");
  expect(order).toEqual(["dam-source-changed", "playback-record", "playback-record-removed"]);
  // The removal names the epoch of the last record, so a client can tell which one has ended.
  expect(viewer.heard["playback-record-removed"]).toEqual([{ v: 1, roomId, epoch: record?.epoch }]);
});

it("takes the position of a real-time file from its first report only", async () => {
  // Replaces the file stream by a real-time one without file options, so no record exists until
  // the presenter reports a file.
  const { presenter, roomId, send } = await presentation({ streamType: "webrtc", damOptions: null });
  const report = async (state: object) => {
    presenter.socket.emit("webrtc-playback-state", { roomId, duration: 20, ...state });
    // The report has no reply; the sync sent after it on the same socket returns the record as it
    // then stands.
    return send(presenter, { action: "sync" });
  };
  // A report marked persistOnly does not create a record.
  expect(await report({ fileId: "a", persistOnly: true })).toEqual({ ok: false, reason: "no_record" });
  const { record } = await report({ fileId: "a", currentTime: 3 });
  expect(record).toMatchObject({ pipe: "webrtc", assetId: `webrtc-file:${roomId}:a`, anchorPos: 3 });
  // Later reports about the same file leave the record as it was, even with position 9 and
  // playing.
  expect((await report({ fileId: "a", currentTime: 9, isPlaying: true })).record).toEqual(record);
  // A different fileId counts as a new source and raises the epoch; a cleared report then removes
  // the record.
  expect((await report({ fileId: "b", currentTime: 1 })).record?.epoch).toBeGreaterThan(record?.epoch ?? 0);
  expect(await report({ cleared: true })).toEqual({ ok: false, reason: "no_record" });
});
