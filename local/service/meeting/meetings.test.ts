import { expect, it, vi } from "vitest";
import { setUpTestService } from "../testService";

const { person, rooms, control } = setUpTestService();

it("brings a console's stream to the meeting its presenter has open, and takes it away before the seat is free", async () => {
  const noel = await person("noel@example.com");
  const page = await (await person("noel@example.com")).open({ meetingId: "m1", platform: "web" });
  const guest = await (await person("guest_kim")).open({ meetingId: "m1" });
  const elsewhere = await (await person("mara@example.com")).open({ meetingId: "m2" });
  const desktop = await noel.open({ clientKind: "desktop" });
  await desktop.next("platform-update");
  expect(desktop.heard["platform-update"]).toEqual([{ platform: "web", meetingId: "m1" }]);

  const seat = (await noel.lock()).body;
  expect(rooms).toEqual(new Set([Number(seat.video_room_id)]));
  expect(seat.pin.length, "nobody can guess it").toBeGreaterThan(20);
  expect(seat.meetingWithRoles).toEqual([{ meetingId: "m1", permissionRole: "admin", canPresent: true }]);
  expect(guest.heard["stream-started"]).toBeUndefined();
  desktop.socket.emit("publisher-ready", { sourceType: "desktop" });
  await guest.next("stream-started");

  guest.socket.emit("watch-stream", { roomId: seat.video_room_id });
  await guest.next("stream-ready");
  expect(guest.heard["stream-ready"]).toMatchObject([
    { pin: seat.pin, server: { wsUrl: seat.server.wsUrl } },
  ]);
  elsewhere.socket.emit("watch-stream", { roomId: seat.video_room_id });
  await elsewhere.next("watch-stream-error");
  expect(elsewhere.heard["watch-stream-error"]).toMatchObject([{ code: "room_not_in_meeting" }]);

  const release = (expectedRoomId: string, socketId?: string) =>
    noel.ask("POST", "/meeting/release-publisher-seat", { expectedRoomId, socketId });
  expect((await release("1")).status).toBe(403);
  expect((await release(seat.video_room_id, page.socket.id)).status, "another connection's seat").toBe(403);
  expect((await release(seat.video_room_id)).status).toBe(200);
  expect((await release(seat.video_room_id)).status).toBe(404);
  await page.next("stream-stopped");
  expect(page.heard["stream-stopped"]).toMatchObject([
    { reason: "seat-released", roomId: seat.video_room_id },
  ]);
  await vi.waitFor(() => expect(rooms.size).toBe(0));
});

it("calls a meeting open whose page its presenter has closed, until nobody there sees the presentation", async () => {
  const noel = await person("noel@example.com");
  const page = await noel.open({ meetingId: "m1", platform: "web" });
  const guest = await (await person("guest_kim")).open({ meetingId: "m1" });
  const desktop = await noel.open({ clientKind: "desktop" });
  await noel.lock();
  desktop.socket.emit("publisher-ready", {});
  await guest.next("stream-started");

  page.socket.close();
  const left = { meetingWithRoles: [] };
  await vi.waitFor(() => expect(desktop.heard["meeting-permissions-update"]).toContainEqual(left));
  const open = { platform: "web", meetingId: "m1" };
  expect(desktop.heard["platform-update"]).toEqual([open]);
  const restarted = await noel.open({ clientKind: "desktop" });
  await restarted.next("platform-update");

  await noel.ask("POST", "/meeting/release-publisher-seat", {});
  const closed = { platform: "unknown", meetingId: "m1" };
  await vi.waitFor(() => expect(desktop.heard["platform-update"]).toEqual([open, closed]));
});

it("shows a marked presentation to nobody without an account", async () => {
  const noel = await person("noel@example.com");
  const page = await noel.open({ meetingId: "m1" });
  const guest = await (await person("guest_kim")).open({ meetingId: "m1" });
  const mara = await (await person("mara@example.com")).open({ meetingId: "m1" });
  const roomId = (await noel.lock({ forensicWatermarkEnabled: true })).body.video_room_id;
  page.socket.emit("publisher-ready", {});
  await page.next("stream-started");
  for (const viewer of [guest, mara]) viewer.socket.emit("watch-stream", { roomId });
  await mara.next("stream-ready");
  await guest.next("watch-stream-error");
  expect(guest.heard["watch-stream-error"]).toMatchObject([{ code: "forensic_guest_blocked" }]);
  expect(guest.heard["stream-ready"]).toBeUndefined();
});

it("tells viewers when a presenter stops during a change, before the next stream is announced", async () => {
  const noel = await person("noel@example.com");
  const page = await noel.open({ meetingId: "m1" });
  const guest = await (await person("guest_kim")).open({ meetingId: "m1" });
  const first = (await noel.lock()).body.video_room_id;
  page.socket.emit("publisher-ready", {});
  await guest.next("stream-started");
  const second = (await noel.lock()).body.video_room_id;
  await noel.ask("POST", "/meeting/release-publisher-seat", { expectedRoomId: second });
  const ended = (roomId: string, reason: string) => ({ roomId, publisherId: "user_noel", reason });
  await vi.waitFor(() =>
    expect(guest.heard["stream-stopped"]).toEqual([
      ended(first, "superseded"),
      ended(second, "seat-released"),
    ]),
  );
});

it("gives the seat to the newest presentation, asks before one in another workspace ends, and tells the loser", async () => {
  const noel = await person("noel@example.com");
  const desktop = await noel.open({ clientKind: "desktop" });
  const first = (await noel.lock()).body;
  desktop.socket.emit("publisher-ready", {});
  await desktop.next("stream-started");

  const other = { workspaceSlug: "northlight" };
  expect((await noel.lock(other)).body).toMatchObject({
    code: "CROSS_WORKSPACE_STREAM_ACTIVE",
    currentWorkspaceSlug: "me",
  });
  const second = (await noel.lock({ ...other, confirmCrossWorkspaceSupersede: true })).body;
  expect(second.video_room_id).not.toBe(first.video_room_id);
  await desktop.next("stream-superseded");
  expect(desktop.heard["stream-superseded"]).toEqual([{ oldRoomId: first.video_room_id }]);
  await vi.waitFor(() => expect(rooms).toEqual(new Set([Number(second.video_room_id)])));
});

it("lets admins alone change permissions, tells everybody in order, and shows presenters for as long as they may", async () => {
  const [noel, mara, kim] = [
    await person("noel@example.com"),
    await person("mara@example.com"),
    await person("guest_kim"),
  ];
  const admin = await noel.open({ meetingId: "m1" });
  await admin.next("permissions-update");
  const viewer = await mara.open({ meetingId: "m1" });
  await kim.open({ meetingId: "m1" });
  await viewer.next("permissions-update");
  const change = (who: typeof noel, id: string, permissions: object) =>
    who.ask("PUT", `/meeting/m1/participants/${id}/permissions`, permissions);

  expect((await change(mara, "user_mara", { permissionRole: "admin" })).status).toBe(403);
  expect((await change(noel, "guest_kim", { canPresent: true })).status).toBe(403);
  const desktop = await mara.open({ clientKind: "desktop" });
  const mayPresent = (canPresent: boolean) =>
    vi.waitFor(() =>
      expect(desktop.heard["meeting-permissions-update"]?.at(-1)).toEqual({
        meetingWithRoles: [{ meetingId: "m1", permissionRole: "viewer", canPresent }],
      }),
    );
  await mayPresent(false);
  await mara.lock();
  viewer.socket.emit("publisher-ready", {});
  await viewer.next("stream-blocked");
  expect(admin.heard["stream-started"]).toBeUndefined();

  await change(noel, "user_mara", { canPresent: true });
  viewer.socket.emit("publisher-ready", {});
  await admin.next("stream-started");
  await mayPresent(true);

  await change(noel, "user_mara", { canPresent: false });
  await viewer.next("stream-stopped");
  expect(viewer.heard["stream-stopped"]).toMatchObject([{ cause: "present-revoked" }]);
  expect(admin.heard["permissions-update"]).toMatchObject([
    { seq: 0 },
    { seq: 1, publishers: [{ id: "user_mara", canPresent: true }] },
    { seq: 2 },
  ]);
});

it("stores only the known fields of a presenter's media info, and survives any nesting", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const noel = await person("noel@example.com");
  const page = await noel.open({ meetingId: "m1" });
  await noel.lock();
  page.socket.emit("publisher-ready", {});
  await page.next("stream-started");
  const sending = { video: { width: 1920, height: 1080 } };
  page.socket.emit("publisher-source-update", { mediaInfo: { sending, script: "<b>" } });
  // The client's own encoder cannot write this.
  const deep = `${'{"a":'.repeat(20_000)}1${"}".repeat(20_000)}`;
  page.socket.io.engine.write(`2["publisher-source-update",{"mediaInfo":{"source":${deep}}}]`);
  page.socket.emit("request-streams-sync", {});
  await page.next("streams-sync");

  const guest = await (await person("guest_kim")).open({ meetingId: "m1" });
  guest.socket.emit("request-streams-sync", {});
  await guest.next("streams-sync");
  expect(guest.heard["streams-sync"]).toEqual([
    { type: "full", streams: [expect.objectContaining({ mediaInfo: { sending } })] },
  ]);
  expect(await control().listEvents("publisher-source-update")).toHaveLength(2);
});
