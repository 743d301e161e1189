import { expect, it, vi } from "vitest";
import { setUpTestService } from "../testService";

const { person, control } = setUpTestService();

/** Iris presents the cube from her console; Noel is the meeting's admin, Mara and a guest watch. */
async function presentedScene() {
  const inMeeting = async (who: string) => (await person(who)).open({ meetingId: "m1" });
  const [admin, viewer, guest] = [
    await inMeeting("noel@example.com"),
    await inMeeting("mara@example.com"),
    await inMeeting("guest_kim"),
  ];
  await control().setPermissions("m1", "iris@example.com", { canPresent: true });
  await inMeeting("iris@example.com");
  const iris = await person("iris@example.com");
  const presenter = await iris.open({ clientKind: "desktop" });
  const mirisOptions = { assetId: "colour-cube", sharedOrientationControl: true };
  const roomId: string = (await iris.lock({ streamType: "miris", mirisOptions })).body.video_room_id;
  presenter.socket.emit("publisher-ready", {});
  await viewer.next("stream-started");
  return { iris, presenter, admin, viewer, guest, roomId };
}

it("connects an account once its code was allowed", async () => {
  const iris = await person("iris@example.com");
  const poll = async () => (await iris.ask("POST", "/miris/oauth/poll")).body;
  const decide = async (decision: string) => {
    const { user_code: code, verification_uri } = (await iris.ask("POST", "/miris/oauth/start")).body;
    expect(await poll()).toEqual({ status: "pending" });
    const body = new URLSearchParams({ code: code.toLowerCase().replace("-", " "), decision });
    await fetch(verification_uri, { method: "POST", body });
    return poll();
  };
  expect((await iris.ask("GET", "/miris/assets")).status).toBe(401);
  expect(await decide("deny")).toEqual({ status: "denied" });
  expect(await decide("allow")).toEqual({ status: "connected" });
  expect(await poll(), "a code is good once").toEqual({ status: "expired" });

  const { items, next_cursor } = (await iris.ask("GET", "/miris/assets")).body;
  const rest = (await iris.ask("GET", `/miris/assets?cursor=${next_cursor}`)).body;
  expect([...items, ...rest.items].filter(({ state }) => state === "processing")).toHaveLength(1);
  expect(rest.next_cursor).toBeNull();
});

it("opens a scene to those who may watch it, while it is presented", async () => {
  const { iris, roomId } = await presentedScene();
  const keyFor = async (who: string) => (await person(who)).ask("GET", `/miris/streams/${roomId}/viewer-key`);
  const { viewerKey, assetId } = (await keyFor("guest_kim")).body;
  expect((await keyFor("iris@example.com")).body).toEqual({ viewerKey, assetId });
  expect((await keyFor("tess@harbour.example")).status).toBe(404);

  const origin = (await iris.ask("POST", "/miris/oauth/start")).body.verification_uri;
  const load = async (id: string, key: string) =>
    (await fetch(new URL(`/local/scenes/${id}`, origin), { headers: { authorization: `Bearer ${key}` } }))
      .status;
  expect(await load(assetId, viewerKey)).toBe(200);
  expect(await load(assetId, "guessed")).toBe(403);
  expect(await load("torus-knot", viewerKey)).toBe(403);
  await iris.ask("POST", "/meeting/release-publisher-seat", {});
  expect(await load(assetId, viewerKey)).toBe(403);
});

it("relays perspectives of those who may control, and keeps the latest for whoever comes later", async () => {
  const { presenter, admin, viewer, guest, roomId } = await presentedScene();
  const turn = (x: number) => ({ roomId, orientation: { x, y: 0, z: 0 }, transactionId: `t${x}` });
  for (const page of [presenter, admin, viewer]) page.socket.emit("miris-orientation-subscribe", { roomId });
  await vi.waitFor(async () =>
    expect(await control().listEvents("miris-orientation-subscribe")).toHaveLength(3),
  );

  viewer.socket.emit("miris-orientation-update", turn(9));
  await viewer.next("miris-orientation-error");
  admin.socket.emit("miris-orientation-update", turn(1));
  await presenter.next("miris-orientation-update");
  presenter.socket.emit("miris-orientation-update", { ...turn(2), cameraDistance: 3 });
  for (const { heard } of [presenter, admin, viewer]) {
    await vi.waitFor(() => expect(heard["miris-orientation-update"]).toMatchObject([turn(1), turn(2)]));
  }

  guest.socket.emit("miris-orientation-subscribe", { roomId });
  await guest.next("miris-orientation-update");
  expect(guest.heard["miris-orientation-update"]).toMatchObject([{ ...turn(2), cameraDistance: 3 }]);

  const off = { roomId, sharedOrientationControl: false };
  admin.socket.emit("miris-shared-orientation-control", off);
  await admin.next("miris-orientation-error");
  presenter.socket.emit("miris-shared-orientation-control", off);
  await viewer.next("miris-shared-orientation-control");
  expect(presenter.heard["miris-shared-orientation-control"]).toEqual([off]);
});
