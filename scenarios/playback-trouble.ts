/*
 * Disturbs media, records, replies, clocks and connections of single people in a meeting, and
 * checks that everybody still ends on the same frame. The faults are set through the control
 * service, the admin's playback bar or the service moves the room, and the expected frame is
 * computed from the room's record or the requested position, then compared with what the pages
 * show. The cases run in one room and build on each other: film, audience and resting frame carry
 * over, and a fault lasts until a later call replaces it.
 */
import type { Page } from "playwright-core";
import { renderSampleVideo, SAMPLE_VIDEOS, type SampleVideo } from "../local/service/presenters/sampleVideos";
import { MixpanelEvent } from "../web/analytics/events";
import type { TrackedEventCopy } from "../web/analytics/service";
import type { PlaybackRecord, PlaybackRecordReply } from "../web/realtime/events/playback";
import { assert, pause, until } from "./support/expect";
import type { Harness } from "./support/harness";
import { joinMeetingAsGuest, openMeeting } from "./support/meetingPeople";
import { playbackBar } from "./support/playbackBar";
import { recordAfter } from "./support/recordAfter";
import { expectRestingFrame, frameOfRecord, secondsApart, untilPlaying } from "./support/restingFrame";
import { scenario } from "./support/scenario";
import { shownPictures } from "./support/shownFrames";

const MEETING = "review";
const ADMIN = "noel@example.com";
const VIEWER = "iris@example.com";
const STRANDED = "mara@example.com";
const BUFFERING = "Buffering, please wait…";
const [FIRST, SECOND, THIRD] = [SAMPLE_VIDEOS["25"], SAMPLE_VIDEOS["29.97"], SAMPLE_VIDEOS["23.976"]];

export default scenario("playback-trouble", async (harness) => {
  const { control } = harness;
  harness.step("an admin and a viewer watch a file; a third person's media are refused");
  // The first to join is the admin.
  const [admin] = await Promise.all([
    openMeeting(harness, ADMIN, MEETING),
    ...[FIRST, SECOND, THIRD].map(renderSampleVideo),
  ]);
  const [viewer, stranded] = await Promise.all([
    openMeeting(harness, VIEWER, MEETING),
    openMeeting(harness, STRANDED, MEETING),
  ]);
  // A player gives up only after a quarter of a minute, which passes during the other cases.
  await control.setPlaybackFault(STRANDED, { refuseMedia: 404 });
  const roomId = await control.presentSample(MEETING, "25");
  await expectRestingFrame({ admin, viewer }, 0);

  const bar = playbackBar(admin);
  const records = () => control.listPlaybackRecords(roomId);
  // Film and audience change as the scenario goes on. The helpers below read both at the moment
  // they are called, so these must be updated before the next check.
  let video = FIRST;
  let audience: Record<string, Page> = { admin, viewer };

  // Starts the room at a position and waits until the given viewers are well past it. From 31 s at
  // 25 frames a second, the frame must lie between 812.5 and 1075: the lower bound shows that the
  // picture moves, the upper one that nobody is somewhere else in the film.
  async function playFrom(position: number, viewers = audience): Promise<void> {
    await control.controlSample({ action: "play", position });
    await untilPlaying(
      viewers,
      (frame) => frame > (position + 1.5) * video.fps && frame < (position + 12) * video.fps,
    );
    // A press right after somebody else's doesn't undo that, and a lost reply delays what the presser sees of it.
    await pause(1000);
  }

  /** Returns the frame that everybody rests on. */
  async function expectPauseOnOneFrame(): Promise<number> {
    // The expected frame comes from the record that the press produces, not from one of the
    // screens, so a page that stops elsewhere is noticed even if it is the admin's.
    const frame = frameOfRecord(await recordAfter(records, bar.pause), video);
    await expectRestingFrame(audience, frame);
    return frame;
  }

  harness.step("a viewer's media are held over a jump: the room plays on, and they catch up");
  await control.setPlaybackFault(VIEWER, { holdMedia: true });
  // Waits for the admin alone, as the viewer can't show the new position while their media are
  // held.
  await playFrom(31, { admin });
  // Taken once the play command has its record, so a later difference can only come from something
  // that happened during the stall.
  const recordsBeforeStall = await records();
  await viewer.getByText(BUFFERING).waitFor();
  await untilPlaying({ admin }, (frame) => frame > 32.5 * video.fps);
  await control.setPlaybackFault(VIEWER, {});
  await untilInStep(viewer, admin, video, 0.5);
  assert.deepEqual(await records(), recordsBeforeStall, "the record does not move for a viewer");
  await expectPauseOnOneFrame();

  harness.step("  and over a jump and a step while paused");
  await control.setPlaybackFault(VIEWER, { holdMedia: true });
  await bar.seek(27);
  // At 25 frames a second, 27 s is frame 675, and the step makes it 676. The viewer gets their
  // media only after both, and has to come to rest on 676.
  await expectRestingFrame({ admin }, 27 * video.fps);
  await bar.step("forward");
  await expectRestingFrame({ admin }, 27 * video.fps + 1);
  await viewer.getByText(BUFFERING).waitFor();
  await control.setPlaybackFault(VIEWER, {});
  await expectRestingFrame(audience, 27 * video.fps + 1);
  await viewer.getByText(BUFFERING).waitFor({ state: "hidden" });

  harness.step("a viewer's records come 500 ms late");
  await control.setPlaybackFault(VIEWER, { recordDelayMs: 500 });
  await playFrom(28);
  let frame = await expectPauseOnOneFrame();

  harness.step("  and so do the admin's, with their replies: no step is lost");
  await control.setPlaybackFault(ADMIN, { recordDelayMs: 500, replyDelayMs: 500 });
  // The next press comes as soon as the admin's own page shows the last one, without waiting for
  // the viewer. From frame 700, the admin must see 701, 702, 703 and 704, and a swallowed step
  // would show up at once.
  for (const count of [1, 2, 3, 4]) {
    await bar.step("forward");
    await expectRestingFrame({ admin }, frame + count);
  }
  await expectRestingFrame(audience, frame + 4);

  harness.step("  in the wrong order");
  await control.setPlaybackFault(VIEWER, { reorderRecords: true });
  await control.setPlaybackFault(ADMIN, {});
  // Two commands in quick succession give the viewer two records to receive in reverse. Whoever
  // obeyed the one that arrives last would play on from 5 s instead of resting at 30.5 s, which is
  // frame 762 (762.5 rounded down).
  await control.controlSample({ action: "play", position: 5 });
  await control.controlSample({ action: "pause", pauseAtFileTime: 30.5 });
  await expectRestingFrame(audience, Math.floor(30.5 * video.fps));

  harness.step("  or not at all, until the socket is back");
  await control.setPlaybackFault(VIEWER, {});
  await playFrom(28);
  await control.setPlaybackFault(VIEWER, { dropRecords: true });
  frame = frameOfRecord(await recordAfter(records, bar.pause), video);
  // The viewer must run half a second past the pause, which proves that the record didn't reach
  // them. Without this wait, the later check could pass although nothing was dropped.
  await untilPlaying({ viewer }, (shown) => shown > frame + video.fps / 2);
  // The fault stays on until the viewer rests on the right frame, so it is the new connection that
  // brings the room's state, not the end of the fault.
  await control.dropConnections(VIEWER);
  await expectRestingFrame(audience, frame);
  await control.setPlaybackFault(VIEWER, {});

  harness.step("the replies to the admin's play and pause are lost");
  // Two, as the play and the pause inside expectPauseOnOneFrame each lose one.
  await control.setPlaybackFault(ADMIN, { dropReplies: 2 });
  await bar.play();
  await untilPlaying(audience);
  frame = await expectPauseOnOneFrame();

  harness.step("a guest's clock, 30 s ahead, is corrected only after joining");
  const { guest, correctClock } = await joinWithUncorrectedClock(harness);
  // The room is paused here, so the wrong clock doesn't show yet: a resting frame doesn't depend
  // on the time.
  await expectRestingFrame({ guest }, frame);
  await playFrom(2);
  // With a clock 30 s ahead, a film started at 2 s seems to have reached 32 s already. That is
  // frame 800 at 25 frames a second, and the wide upper bound leaves time for slow steps.
  await untilPlaying({ guest }, (shown) => shown > 32 * video.fps && shown < 50 * video.fps);
  correctClock();
  await untilInStep(guest, admin, video, 1);
  // The guest joins the audience only now, as they would have failed each common check before the
  // correction.
  audience = { admin, viewer, guest };
  frame = await expectPauseOnOneFrame();

  harness.step(
    'refused media end in "Retry"; once they come, the picture returns by itself, also while paused',
  );
  await stranded.getByText("Playback error.").waitFor();
  await harness.screenshot(stranded, "retry");
  // The button is awaited but not pressed: the end of the fault alone has to bring the picture
  // back.
  await stranded.getByRole("button", { name: "Retry" }).waitFor();
  await control.setPlaybackFault(STRANDED, {});
  audience = { ...audience, stranded };
  await expectRestingFrame(audience, frame);

  harness.step("record and source change arrive in either order, and a broken playlist heals by itself");
  // The two delays give both orders at once: the viewer has the record before the new source, the
  // admin the new source before the record.
  await control.setPlaybackFault(VIEWER, { sourceChangeDelayMs: 700 });
  await control.setPlaybackFault(ADMIN, { recordDelayMs: 700 });
  await control.setPlaybackFault(STRANDED, { breakPlaylists: 1 });
  // Listens before the film is presented, since the broken answer could otherwise pass unnoticed.
  // Awaiting it later proves that the playlist really was broken before the picture is checked.
  const brokenPlaylist = stranded.waitForResponse(
    async (response) =>
      response.url().includes("stream.m3u8") && !(await response.text()).includes("#EXTM3U"),
  );
  // Frames are counted at the new film's rate from here on: 5.5 s at 29.97 frames a second is
  // 164.8, so everybody rests on frame 164.
  video = SECOND;
  await control.presentSample(MEETING, "29.97");
  await control.controlSample({ action: "seek", position: 5.5 });
  await brokenPlaylist;
  await expectRestingFrame(audience, Math.floor(5.5 * video.fps));
  await control.setPlaybackFault(VIEWER, {});

  harness.step(
    "the admin's media come a second late after their own jump: the room comes back to them, once",
  );
  // The room waits for 3 s at most, so the service counts the second.
  await control.setPlaybackFault(ADMIN, { mediaDelayMs: 1_000 });
  await playFrom(6);
  const recordsBeforeJump = (await records()).length;
  // The jump itself produces a record first, so the predicate makes this wait for the one by which
  // the room returns to the admin.
  const reanchored = await recordAfter(records, () => bar.seek(40), isReanchored);
  await control.setPlaybackFault(ADMIN, {});
  assert.ok(reanchored.anchorPos > 40 && reanchored.anchorPos < 42, `back to ${reanchored.anchorPos} s`);
  await untilInStep(viewer, admin, video, 0.5);
  await expectPauseOnOneFrame();
  const sinceJump = (await records()).slice(recordsBeforeJump);
  // The exact list shows that the room came back once; a second return would add another
  // "re-anchored" before the pause.
  assert.deepEqual(
    sinceJump.map(({ state, anchorAuto }) => (anchorAuto ? "re-anchored" : state)),
    ["playing", "re-anchored", "paused"],
  );

  harness.step("  or are held: the others play on without them");
  await bar.play();
  await control.setPlaybackFault(ADMIN, { holdMedia: true });
  await bar.seek(30);
  // Above 31 s, the viewer has not only followed the jump to 30 s but gone on playing, although
  // the admin still has no media.
  await untilPlaying({ viewer }, (shown) => shown > 31 * video.fps && shown < 40 * video.fps);
  await control.setPlaybackFault(ADMIN, {});
  await expectPauseOnOneFrame();

  harness.step("a command sent on the socket of a viewer or guest changes nothing");
  const recordsBeforeCommands = await records();
  for (const page of [viewer, guest]) {
    assert.deepEqual(await sendPlayOnSocket(page, roomId), { ok: false, reason: "forbidden" });
  }
  assert.deepEqual(await records(), recordsBeforeCommands);

  harness.step(
    "an admin who is left alone jumps five times on a slow connection, and sees the film from there",
  );
  await Promise.all([viewer, guest, stranded].map((page) => page.goto("about:blank")));
  // Longer than the 3 s that the room waits at most, so each of the five jumps outlasts that wait.
  await control.setPlaybackFault(ADMIN, { mediaDelayMs: 3500 });
  video = THIRD;
  await control.presentSample(MEETING, "23.976");
  await expectRestingFrame({ admin }, 0);
  // The others have to be counted out before the film plays, or the admin wouldn't be alone yet.
  // The text only has to be in the document, not visible.
  await admin.getByText(/^1 out of/).waitFor({ state: "attached" });
  await bar.play();
  for (const seconds of [40, 10, 50, 20, 30]) {
    const recordsBefore = (await records()).length;
    await bar.seek(seconds);
    // Two seconds later the player stands again, so the page itself notes what it shows.
    const shown = [...(await shownPictures(admin, 10)).keys()].map((frame) => frame / video.fps);
    // On a slow machine, the jump before may have been followed by several.
    const { anchorPos } = await until("the room comes back to the admin", async () => {
      const all = await records();
      // Takes the latest record that is a jump and the first return after it. If 8 records existed
      // before the press, a jump at index 7 is the previous one and gives false, so the wait goes
      // on; one at index 8 or later counts.
      const jump = all.findLastIndex((record) => !isReanchored(record));
      return jump >= recordsBefore && all.slice(jump).find(isReanchored);
    });
    assert.ok(Math.abs(anchorPos - seconds) < 1, `${seconds} s: the room goes on from ${anchorPos} s`);
    // At least two different pictures within 2 s of the target are needed, since a single one
    // could be a still that never started to move.
    assert.ok(
      shown.filter((position) => Math.abs(position - seconds) < 2).length > 1,
      `${seconds} s: the film is seen at ${shown} s`,
    );
  }

  harness.step("the service has one summary for each playback");
  const pages = Object.values(audience);
  // Leaving the meeting ends the playbacks that are still open, so their summaries can be sent.
  await Promise.all(pages.map((page) => page.goto("about:blank")));
  // Only the admin has seen the third film.
  const playbacks = pages.length * 2 + 1;
  // Names each summary by user and film. The audience has four people by now, so two films each
  // and the admin's third make nine.
  const readSummaries = async () =>
    (await control.listTelemetry("tracked"))
      .map(({ data }) => data as TrackedEventCopy)
      .filter(({ eventName }) => eventName === MixpanelEvent.MeetingRoomDAMPlaybackSummary)
      .map(({ userId, properties }) => `${userId} ${properties.assetId}`);
  // Waits for nine different pairs, then counts all summaries: a tenth would mean that a playback
  // was reported twice.
  await until("every playback is reported", async () => new Set(await readSummaries()).size >= playbacks);
  assert.equal((await readSummaries()).length, playbacks);
});

/**
 * The comparison turns a missing anchorAuto into false.
 */
const isReanchored = ({ anchorAuto }: PlaybackRecord) => anchorAuto === true;

async function untilInStep(page: Page, leader: Page, film: SampleVideo, seconds: number): Promise<void> {
  await until(
    "the viewer is in step with the room",
    async () => (await secondsApart([page, leader], film)) <= seconds,
  );
}

async function joinWithUncorrectedClock(harness: Harness) {
  const guest = await (await harness.person({ clockOffsetMs: 30_000 })).newPage();
  let correctClock = () => {};
  // The executor runs at once, so correctClock is already the real resolver when it is returned.
  const released = new Promise<void>((resolve) => {
    correctClock = resolve;
  });
  // Holds each time request until correctClock is called, so the guest joins with the wrong clock;
  // requests after that are answered at once. Asked at 1,000 ms and released at 9,000 ms, the
  // answer is 5,000 ms.
  await guest.route("**/api/v1/time", async (route) => {
    const askedAtMs = Date.now();
    await released;
    // As if request and response had each taken half of the time.
    await route.fulfill({ json: { timestampMs: (askedAtMs + Date.now()) / 2 } });
  });
  await joinMeetingAsGuest(guest, "Kim", MEETING);
  await guest.getByRole("button", { name: "OK" }).click();
  return { guest, correctClock };
}

/** Goes around the read-only controls: writes a Socket.IO packet to the page's own connection. */
async function sendPlayOnSocket(page: Page, roomId: string): Promise<PlaybackRecordReply> {
  // Needs a Chromium browser, as it speaks the DevTools protocol. It asks the engine for the
  // objects that inherit from WebSocket.prototype, which finds the connection without any help
  // from the page's code.
  const inspector = await page.context().newCDPSession(page);
  const { result } = await inspector.send("Runtime.evaluate", { expression: "WebSocket.prototype" });
  const { objects } = await inspector.send("Runtime.queryObjects", {
    prototypeObjectId: result.objectId ?? "",
  });
  // The function runs with the found sockets as "this" and picks the open one of Socket.IO. In
  // that protocol 42 starts an event and 43 its acknowledgement, each followed by the id, here
  // 9999, which is high enough to stay clear of the page's own. Cutting off those six characters
  // leaves a JSON array with the reply as its first element.
  const reply = await inspector.send("Runtime.callFunctionOn", {
    objectId: objects.objectId,
    arguments: [{ value: JSON.stringify(["playback-command", { v: 1, roomId, action: "play" }]) }],
    awaitPromise: true,
    returnByValue: true,
    functionDeclaration: `function (event) {
      const socket = this.find((one) => one.readyState === WebSocket.OPEN && one.url.includes("socket.io"));
      socket.send("429999" + event);
      return new Promise((resolve) => socket.addEventListener("message", ({ data }) => {
        if (data.startsWith("439999")) resolve(JSON.parse(data.slice(6))[0]);
      }));
    }`,
  });
  return reply.result.value;
}
