import { expect, it, vi } from "vitest";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();
const join = async (who: string) => (await person(who)).open({ meetingId: "m1" });
type Page = Awaited<ReturnType<typeof join>>;

/** Noel is the admin, Iris presents, Mara watches. */
async function presentation() {
  const admin = await join("noel@example.com");
  const viewer = await join("mara@example.com");
  await control().setPermissions("m1", "iris@example.com", { canPresent: true });
  const presenter = await join("iris@example.com");
  const roomId = String((await (await person("iris@example.com")).lock()).body.video_room_id);
  presenter.socket.emit("publisher-ready", {});
  await viewer.next("stream-started");
  const adminId = (await control().listConnections())[0]?.callerId;
  return { admin, viewer, presenter, roomId, adminId };
}

/** Resolves when the service has handled what this page sent before. */
async function flush({ socket }: Page) {
  socket.emit("request-streams-sync", {});
  await new Promise((resolve) => socket.once("streams-sync", resolve));
}

it("pins for those who may, tells a latecomer once, and unpins when the presentation ends", async () => {
  const { admin, viewer, roomId, adminId } = await presentation();
  viewer.socket.emit("pin-room", { roomId });
  await viewer.next("pin-room-error");
  admin.socket.emit("pin-room", { roomId, pinnedBy: "somebody else" });
  await viewer.next("pin-room");
  const late = await join("guest_kim");
  await flush(late);
  await control().endSeat("iris@example.com", "seat-released");
  for (const page of [viewer, late]) {
    await vi.waitFor(() => expect(page.heard["pin-room"]).toEqual([{ roomId, pinnedBy: adminId }, null]));
  }
});

it("keeps the place in the list and the pin of a presenter who changes the source", async () => {
  const { admin, viewer, roomId } = await presentation();
  const start = async (page: Page, who: string) => {
    const { body } = await (await person(who)).lock();
    page.socket.emit("publisher-ready", {});
    await vi.waitFor(() =>
      expect(viewer.heard["stream-started"]).toContainEqual(
        expect.objectContaining({ roomId: String(body.video_room_id) }),
      ),
    );
    return String(body.video_room_id);
  };
  const other = await start(admin, "noel@example.com");
  admin.socket.emit("pin-room", { roomId });
  await viewer.next("pin-room");
  const next = await start(await join("iris@example.com"), "iris@example.com");
  const late = await join("guest_kim");
  await flush(late);
  const [list] = late.heard["streams-sync"] as { streams: { roomId: string }[] }[];
  expect(list?.streams.map((stream) => stream.roomId)).toEqual([next, other]);
  expect(late.heard["pin-room"]).toMatchObject([{ roomId: next }]);
  expect(viewer.heard["pin-room"]).toMatchObject([{ roomId }, { roomId: next }]);
});

it("takes the right to present also from somebody who has closed the meeting", async () => {
  const { admin, viewer, presenter, roomId } = await presentation();
  const console = await (await person("iris@example.com")).open({ clientKind: "desktop" });
  presenter.socket.close();
  await vi.waitFor(() =>
    expect(viewer.heard["participants-batch"]).toContainEqual(
      expect.objectContaining({ left: [expect.anything()] }),
    ),
  );
  const noel = await person("noel@example.com");
  const nobody = { pinAudience: ["admins"], drawAudience: ["admins"], presentAudience: ["no-one"] };
  expect((await noel.ask("PUT", "/meeting/m1/participants/permissions-config", nobody)).status).toBe(200);
  for (const page of [admin, console]) {
    await vi.waitFor(() =>
      expect(page.heard["stream-stopped"]).toMatchObject([{ roomId, cause: "present-revoked" }]),
    );
  }
});

it("relays permitted marks under their true sender, and keeps the living ones until they are cleared", async () => {
  const { admin, viewer, roomId: streamId, adminId } = await presentation();
  const draw = (page: Page, id: string, ageMs = 0) => {
    const stroke = {
      id,
      userId: "forged",
      points: [{ x: 0, y: 1 }],
      ttl: 60_000,
      createdAt: Date.now() - ageMs,
    };
    page.socket.emit("draw-stroke", { streamId, userId: "forged", stroke });
    return flush(page);
  };
  const marksOfLatecomer = async (who: string) => {
    const late = await join(who);
    late.socket.emit("viewer-stream-state", { roomId: streamId, state: "playing" });
    await flush(late);
    return late.heard["sync-strokes"];
  };
  await draw(viewer, "forbidden");
  await draw(admin, "living");
  await draw(admin, "expired", 60_000);
  viewer.socket.emit("clear-all", { streamId });
  await flush(viewer);
  expect(admin.heard["draw-stroke"]).toBeUndefined();
  expect(viewer.heard["draw-stroke"]?.[0]).toMatchObject({ userId: adminId, stroke: { userId: adminId } });
  expect(await marksOfLatecomer("guest_kim")).toMatchObject([{ streamId, strokes: [{ id: "living" }] }]);

  admin.socket.emit("clear-all", { streamId });
  await viewer.next("clear-all");
  expect(await marksOfLatecomer("guest_lee")).toBeUndefined();
});
