import { expect, it } from "vitest";
import { WatchAnswer } from "../../../web/realtime/events/streams";
import { setUpTestService } from "../testService";
import { LICENSE_SERVER_URL } from "./contentKeys";

const { person, control } = setUpTestService();
const IRIS = "iris@example.com";

/** Iris has two protected uploads and a plain file, and presents "first" with DRM. Mara watches. */
async function presentation() {
  const [iris, mara] = [await person(IRIS), await person("mara@example.com")];
  const viewer = await mara.open({ meetingId: "m1" });
  await control().setPermissions("m1", IRIS, { canPresent: true });
  const presenter = await iris.open({ meetingId: "m1" });
  const upload = async (assetId: string) => {
    const file = { assetId, fileName: assetId, fileSize: 1 };
    const { body } = await iris.ask("POST", "/dam/hls/drm-key", { assetId });
    await iris.ask("POST", "/dam/hls/plan", {
      ...file,
      segmentDurations: [2],
      firstStartTime: 0,
      pdtAnchorEpochMs: 0,
    });
    await iris.ask("POST", "/dam/hls/complete", { ...file, duration: 2 });
    const keyId = /KEYID=0x(\w+)/.exec(atob(body.hlsSignaling.widevine.media))?.[1] ?? "";
    return Buffer.from(keyId, "hex").toString("base64url");
  };
  const kids = { first: await upload("first"), second: await upload("second") };
  await control().addLocalFile(IRIS, "plain", {});
  const lock = (assetId: string) =>
    iris.lock({
      streamType: "dam",
      damOptions: { damType: "local", assetId },
      drmEnabled: true,
      drmHardware: true,
    });
  const refusedLock = await lock("plain");
  const roomId: string = (await lock("first")).body.video_room_id;
  presenter.socket.emit("publisher-ready", {});
  await viewer.next("stream-started");
  const switchTo = (assetId: string) =>
    presenter.socket.emitWithAck("playback-command", {
      v: 1,
      roomId,
      action: "switch",
      damType: "local",
      assetId,
    });
  const license = (from: typeof mara, kid: string, query = {}) => {
    const params = new URLSearchParams({ url: LICENSE_SERVER_URL, meeting: "m1", room: roomId, ...query });
    return from.ask("POST", `/drm/license?${params}`, { kids: [kid] });
  };
  return { iris, mara, viewer, presenter, roomId, kids, refusedLock, switchTo, license };
}

it("gives only the key of the room's current file, and only to those who may watch it now", async () => {
  const { iris, mara, kids, switchTo, license } = await presentation();
  const { keys } = (await license(mara, kids.first)).body;
  expect(Buffer.from(keys[0].k, "base64url").toString("hex")).toBe(
    await control().contentKeyOf(IRIS, "first"),
  );

  const stranger = await person("tess@harbour.example");
  await stranger.open({ meetingId: "m2" });
  const refusals = await Promise.all([
    license(stranger, kids.first),
    license(stranger, kids.first, { meeting: "m2" }),
    license(mara, kids.second),
    license(mara, kids.first, { url: "http://localhost:1/" }),
  ]);
  expect(refusals.map(({ status }) => status)).toEqual([403, 403, 403, 403]);

  await switchTo("second");
  expect([(await license(mara, kids.first)).status, (await license(mara, kids.second)).status]).toEqual([
    403, 200,
  ]);
  await iris.ask("POST", "/meeting/release-publisher-seat", {});
  expect((await license(mara, kids.second)).status).toBe(403);
});

it("names and opens only the encrypted copy, and refuses a file that has none", async () => {
  const { iris, mara, viewer, presenter, roomId, refusedLock, switchTo } = await presentation();
  viewer.socket.emit("watch-stream", { roomId });
  await viewer.next("stream-ready");
  const { damMetadata } = WatchAnswer.parse(viewer.heard["stream-ready"]?.[0]);
  expect(damMetadata?.drmConfig).toEqual({ widevine: { licenseUrl: LICENSE_SERVER_URL }, hardwareDrm: true });
  expect(JSON.stringify(damMetadata)).not.toMatch(/clear|thumbnails|sprite/);
  expect((await mara.ask("POST", "/dam/playback-cookie", { roomId })).body.resourcePath).toMatch(
    /first\/hls\/enc\/\*$/,
  );

  const code = "drm_unavailable_for_file";
  const check = await iris.ask("POST", "/dam/present-check", {
    damType: "local",
    assetId: "plain",
    drmEnabled: true,
    workspaceSlug: "me",
  });
  expect([refusedLock.body.code, check.body.code]).toEqual([code, code]);
  expect(await switchTo("plain")).toMatchObject({ ok: false });
  expect(presenter.heard["playback-error"]).toMatchObject([{ roomId, assetId: "plain", code }]);
});
