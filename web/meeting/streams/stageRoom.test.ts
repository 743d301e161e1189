import { expect, test } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { EMPTY_STAGE, type StageRoom } from "../../stores/meetingRoomState";
import { nextStage, type StageEvent } from "./stageRoom";
import {
  NO_STREAMS,
  type StreamList,
  withFullList,
  withoutRoom,
  withStarted,
  withStopped,
} from "./streamList";

/** Rooms have small letters or digits, presenters capital ones: "Ar" is Ann in room r. */
const entry = ([userId = "", ...room]: string): StreamEntry => ({
  roomId: room.join(""),
  userId,
  userName: userId,
  streamType: "webrtc",
});

/** The list of presentations and the stage, as they change together. */
function openStage() {
  let streams: StreamList = NO_STREAMS;
  let stage: StageRoom = EMPTY_STAGE;
  const room = () =>
    stage.list.find(({ presenterId }) => presenterId === stage.shown?.presenterId)?.roomId ?? null;
  const tell = (event: StageEvent, seconds: number) => {
    stage = nextStage(stage, event, seconds * 1000);
  };
  return {
    room,
    streams: () => streams.streams,
    presenter: () => (room() === null ? undefined : stage.shown?.presenterId),
    /** For instance "list Ar Bs", "start At" or "pin s". */
    play(seconds: number, step: string): void {
      const [what, ...names] = step.split(" ");
      const [name = ""] = names;
      const list = () => streams.streams.map(({ roomId, userId }) => ({ roomId, presenterId: userId }));
      if (what === "list") {
        streams = withFullList(streams, names.map(entry));
        tell({ type: "listed", list: list() }, seconds);
      } else if (what === "start") {
        streams = withStarted(streams, entry(name));
        tell({ type: "started", presenterId: entry(name).userId, list: list() }, seconds);
      } else if (what === "end" || what === "notFound") {
        streams = withStopped(streams, name);
        tell({ type: what === "end" ? "ended" : what, roomId: name, list: list() }, seconds);
      } else if (what === "remove") {
        streams = withoutRoom(streams, name);
        tell({ type: "removed", list: list() }, seconds);
      } else if (what === "pin") tell({ type: "pinned", room: name ? { roomId: name } : null }, seconds);
      else if (what === "choose") tell({ type: "wanted", roomId: name, why: "chosen" }, seconds);
      else if (what === "giveUp") tell({ type: "givenUp", roomId: name }, seconds);
      else if (what === "reach") tell({ type: "reachable" }, seconds);
      else if (what === "lose") tell({ type: "channelLost" }, seconds);
      else if (what === "goOn") tell({ type: "goesOn", presenterId: name }, seconds);
      else throw new Error(step);
    },
  };
}

/** The service lists Ann's room, but doesn't know it when it is to be watched. */
const NEVER_FOUND = [5, 9, 13, 17, 21].map((at) => `${at} notFound r, ${at + 4} list Ar Bs`).join(", ");

test.each<[rule: string, room: string | null, steps: string]>([
  ["the pin comes before the list", "s", "0 pin s, 1 list Ar Bs"],
  ["the pin comes after the list", "s", "1 list Ar Bs, 2 pin s"],
  ["a new pin moves also those who chose", "s", "1 list Ar Bs Cu, 2 pin r, 3 choose u, 4 pin s"],
  [
    "a repeated pin leaves a choice alone",
    "r",
    "1 list Ar Bs, 2 pin s, 3 choose r, 9 lose, 40 pin s, 41 list Ar Bs",
  ],
  ["a repeated pin moves those who chose nothing", "s", "1 list Ar, 2 pin s, 3 start Bs, 4 pin s"],
  [
    "viewers are back with the pinned presentation after a long outage",
    "r",
    "1 list Ar Bs, 2 pin r, 40 giveUp r, 50 lose, 95 pin r, 96 list Ar Bs",
  ],
  ["the same without a pin", "r", "1 list Ar Bs, 40 giveUp r, 50 lose, 96 list Ar Bs"],
  ["what fails until the first list doesn't count", "r", "1 list Ar Bs, 30 lose, 41 giveUp r, 42 list Ar Bs"],
  ["it has ended during the outage", "s", "1 list Ar Bs, 30 lose, 330 list Bs"],
  ["a node forgets all presentations", "s", "1 list Ar Bs, 2 choose s, 5 list, 9 list Ar Bs"],
  ["they come back one after the other", "s", "1 list Ar Bs, 2 choose s, 5 list, 9 list Ar, 12 list Ar Bs"],
  ["a node forgets the pinned one for long", "s", "1 list Ar Bs, 2 pin s, 5 list Ar, 35 list Ar Bs"],
  ["a presenter stops, and starts in another room", "t", "1 list Ar Bs, 5 end r, 8 start At"],
  ["the end is told after the start", "t", "1 list Ar Bs, 8 start At, 9 end r"],
  ["the room is another presenter's after an outage", "t", "1 list Ar Bs, 3 lose, 99 list Cr Bs At"],
  [
    "a pin of such a room is a new one",
    "r",
    "1 list Ar Bs, 2 pin r, 3 choose s, 4 lose, 60 pin r, 61 list Cr Bs",
  ],
  ["two can't be reached", "s", "1 list Ar Bs, 40 giveUp r, 80 giveUp s, 90 list Ar Bs"],
  ["one can't be reached, and another starts", "s", "1 list Ar, 40 giveUp r, 50 list Ar Bs"],
  ["the pinned one can't be reached", "r", "1 list Ar Bs, 2 pin r, 40 giveUp r, 50 list Ar Bs"],
  [
    "it was reached before the pin went",
    "r",
    "1 list Ar Bs, 2 pin r, 40 giveUp r, 50 reach, 60 pin, 61 list Ar Bs",
  ],
  ["a late list still has what this page removed", "s", "1 list Ar Bs, 5 remove r, 6 list Ar Bs"],
  [
    "stage and list don't go in circles",
    "s",
    "0 list Ar Bs, 5 notFound r, 9 list Bs Ar, 10 notFound r, 14 list Bs Ar, 15 notFound r, 19 list Bs Ar, 20 notFound r, 24 list Bs Ar",
  ],
  ["neither do they with a pinned one", "s", `1 list Ar Bs, 2 pin r, ${NEVER_FOUND}`],
  ["until it starts anew", "r", `1 list Ar Bs, 2 pin r, ${NEVER_FOUND}, 60 start Ar`],
  [
    "it is forgotten twice, but was watched in between",
    "r",
    "1 list Ar Bs, 2 pin r, 5 notFound r, 9 list Ar Bs, 12 reach, 25 notFound r, 29 list Ar Bs",
  ],
  ["a pin is taken back", "s", "1 list Ar Bs, 2 pin s, 3 pin"],
  ["the pinned one ends for good", "r", "1 list Ar Bs, 2 pin s, 3 end s, 3 pin, 30 list Ar"],
  [
    "a choice that ended gives way to the pin, and comes back late",
    "s",
    "1 list Ar Bs, 2 pin s, 3 choose r, 4 end r, 40 start Ar",
  ],
  ["a choice made meanwhile counts", "s", "1 list Ar Bs Cu, 4 end r, 5 choose s, 7 start Ar"],
  ["the pinned presenter moves to another room", "t", "1 list Ar Bs, 2 pin r, 4 start At, 5 pin"],
  ["and leaves a choice alone", "s", "1 list Ar Bs, 2 pin r, 3 choose s, 4 start At, 5 pin t"],
  ["a pin is taken back during an outage", "s", "1 list Ar Bs, 2 pin r, 3 lose, 300 list Bs, 400 start At"],
  ["a pause between two presentations", "v", "1 list Ar, 2 end r, 30 start Dv, 40 start Ar"],
  ["a short one", "r", "1 list Ar, 2 end r, 5 start Dv, 10 start Ar"],
  ["all end", null, "1 list Ar, 2 pin r, 3 end r"],
  ["the next video is awaited over an outage", null, "1 list Ar Bs, 2 goOn A, 2 end r, 3 lose, 8 list Bs"],
  ["also the one of a choice", null, "1 list Ar Bs, 2 pin s, 3 choose r, 4 goOn A, 4 end r"],
  ["not the one of somebody else", "s", "1 list Ar Bs, 2 choose s, 4 goOn A, 4 end r"],
])("%s: room %s", (_rule, room, steps) => {
  const stage = openStage();
  for (const step of steps.split(", ")) {
    const [seconds = "", ...rest] = step.split(" ");
    stage.play(Number(seconds), rest.join(" "));
  }
  expect(stage.room()).toBe(room);
});

const PRESENTERS = ["A", "B", "C"];

/** Twelve things that happen in a meeting, in a random order; returns whom the viewer must see in the end. */
function playMeeting(seed: number) {
  let state = seed * 7919 + 13;
  const random = () => {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
  for (let skipped = 0; skipped < 3; skipped++) random();
  const any = () => PRESENTERS[Math.floor(random() * 3)] as string;
  const stage = openStage();
  const steps: string[] = [];
  const rooms: Record<string, string> = { A: "1", B: "2", C: "3" };
  let now = 0;
  let forgottenUntil = -1;
  let forgotten: string[] = [];
  let pin: string | null = null;
  let wish: string | undefined;
  const play = (step: string) => {
    steps.push(`${Math.round(now)} ${step}`);
    stage.play(now, step);
  };
  const list = () => {
    const known = PRESENTERS.filter((one) => now >= forgottenUntil || !forgotten.includes(one));
    play(["list", ...known.map((one) => one + rooms[one])].join(" "));
  };
  const giveUpMaybe = () => {
    if (random() < 0.5 && stage.room()) play(`giveUp ${stage.room()}`);
  };
  list();
  for (let turn = 0; turn < 12; turn++) {
    now += random() * 12;
    const what = random();
    if (what < 0.2) {
      const next = any();
      if (next === pin) continue;
      pin = wish = next;
      play(`pin ${rooms[next]}`);
    } else if (what < 0.4) {
      const listed = stage.streams();
      const choice = listed[Math.floor(random() * listed.length)];
      if (!choice) continue;
      wish = choice.userId;
      play(`choose ${choice.roomId}`);
    } else if (what < 0.55 && now > forgottenUntil + 5) {
      forgotten = PRESENTERS.filter(() => random() < 0.5);
      forgottenUntil = now + 9;
      list();
      now += 4;
      if (random() < 0.5) list();
      now = Math.max(now, forgottenUntil);
      list();
    } else if (what < 0.7) {
      giveUpMaybe();
      now += 3;
      play("lose");
      now += random() * 300;
      if (random() < 0.4) {
        const next = any();
        if (next !== pin) pin = wish = next;
      }
      giveUpMaybe();
      if (pin) play(`pin ${rooms[pin]}`);
      list();
    } else if (what < 0.8) {
      if (pin) play(`pin ${rooms[pin]}`);
    } else if (what < 0.95) {
      const presenter = any();
      const former = rooms[presenter];
      rooms[presenter] = String(10 + turn + (seed % 3));
      const isPinned = pin === presenter;
      if (random() < 0.5) {
        play(`start ${presenter}${rooms[presenter]}`);
        play(`end ${former}`);
      } else {
        if (random() < 0.5) play(`goOn ${presenter}`);
        play(`end ${former}`);
        now += random() * 8;
        play(`start ${presenter}${rooms[presenter]}`);
      }
      // The service's pin ends with its room.
      if (!isPinned) continue;
      pin = null;
      play("pin");
    }
  }
  now += 20;
  list();
  return { steps, wish, shown: stage.presenter() };
}

test("whatever happens, viewers end with whom they chose last, or who was pinned since", () => {
  const wrong: string[] = [];
  for (let seed = 0; seed < 3000; seed++) {
    const { steps, wish, shown } = playMeeting(seed);
    const isRight = wish === undefined ? shown !== undefined : shown === wish;
    if (!isRight) wrong.push(`${shown} in place of ${wish}: ${steps.join(", ")}`);
  }
  expect(wrong).toEqual([]);
});
