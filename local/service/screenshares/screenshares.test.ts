/*
 * Checks, with people and pages from the shared test set-up, who is granted which media path of a
 * buffered screenshare, and which socket messages pass between one account's windows. The first
 * test compares granted paths and then fetches media without a grant. The second emits on one
 * page's socket and waits on another's, so its checks of silence come after events that did
 * arrive.
 */
import { expect, it } from "vitest";
import { setUpTestService } from "../testService";

const { person, origin } = setUpTestService();
const PRESENTER = "iris@example.com";

it("gives out a seat whose media only its audience can load, and whose ingest only its token opens", async () => {
  const presenter = await person(PRESENTER);
  const page = await presenter.open({ meetingId: "m1" });
  const viewer = await person("mara@example.com");
  await viewer.open({ meetingId: "m1" });
  const stranger = await person("noel@example.com");
  const { body: seat } = await presenter.lock({ streamType: "buffered-screenshare" });
  page.socket.emit("publisher-ready", {});
  await page.next("stream-started");

  const folder = `/mediamtx/us-east-1/127.0.0.1`;
  const cookie = { roomId: seat.stream_id, serverIp: "127.0.0.1", region: "us-east-1" };
  // Just the asker and `isPublisher` vary between calls, so a different answer can't come from the
  // stream, address or region. It returns the body alone, which is why refusals are matched by
  // `statusCode` in it.
  const grantOf = async (who: typeof viewer, more = {}) =>
    (await who.ask("POST", "/dam/playback-cookie", { ...cookie, ...more })).body;
  expect(await grantOf(viewer)).toMatchObject({ resourcePath: `${folder}/hls/${seat.stream_id}/*` });
  expect(await grantOf(presenter, { isPublisher: true })).toMatchObject({
    resourcePath: `${folder}/whip/${seat.stream_id}/*`,
  });
  expect(await grantOf(viewer, { isPublisher: true })).toMatchObject({ statusCode: 404 });
  expect(await grantOf(stranger)).toMatchObject({ statusCode: 404 });

  const [whip, hls] = [`${folder}/whip/${seat.stream_id}/whip`, `${folder}/hls/${seat.stream_id}/index.m3u8`];
  // The path is the right one, so the 403 is about the token; the playlist below is asked for
  // without any cookie.
  const offer = await fetch(`${origin()}${whip}?whip_token=wrong`, { method: "POST", body: "v=0" });
  expect(offer.status).toBe(403);
  expect((await fetch(origin() + hls)).status).toBe(403);
});

it("relays between a meeting and its detached window, and closes that once the meeting is gone", async () => {
  const account = await person(PRESENTER);
  const meeting = await account.open({ meetingId: "m1" });
  const detached = await account.open({});
  const otherMeeting = await account.open({ meetingId: "m2" });
  const somebody = await (await person("mara@example.com")).open({ meetingId: "m1" });
  detached.socket.emit("register-screenshare-popup", { meetingId: "m1" });

  const capture = { id: "a-1", meetingId: "m1", label: "Window", hasAudio: false };
  detached.socket.emit("screenshare-capture-ready", capture);
  await meeting.next("screenshare-capture-ready");
  expect(meeting.heard["screenshare-capture-ready"]).toEqual([capture]);
  // A reloaded page opens no window, and announces that it is there.
  meeting.socket.emit("meeting-alive", { meetingId: "m1" });
  await detached.next("meeting-alive");
  meeting.socket.close();
  await detached.next("close-all-popups");

  // `detached` is listed too: the sender must not get its own message back.
  for (const { heard } of [otherMeeting, somebody, detached]) {
    expect(heard["screenshare-capture-ready"]).toBeUndefined();
  }
});
