// @vitest-environment jsdom
import { expect, onTestFinished, test, vi } from "vitest";
import { deliver } from "../../realtime/hear";
import { userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { followOthersView } from "./followOthersView";
import { NO_STREAMS, withFullList, withStarted, withStopped } from "./streamList";
import { changeStreamList, tellStage } from "./streamsState";

const ANNS = "Everybody sees Ann's presentation";
const OWN = "Everybody in this meeting now sees what you present";

const entry = ([userId = "", roomId = ""]: string) =>
  ({ userId, roomId, userName: userId === "A" ? "Ann" : userId, streamType: "webrtc" }) as const;
const steps = {
  /** Presenters have capital letters, and rooms digits: "A1" is Ann in room 1. */
  list: (...all: string[]) =>
    changeStreamList((held) => withFullList(held, all.map(entry)), { type: "listed" }),
  start: (name: string) =>
    changeStreamList((held) => withStarted(held, entry(name)), {
      type: "started",
      presenterId: name[0] ?? "",
    }),
  stop: (roomId: string) => changeStreamList((held) => withStopped(held, roomId), { type: "ended", roomId }),
  goOn: (presenterId: string) => tellStage({ type: "goesOn", presenterId }),
  giveUp: (roomId: string) => tellStage({ type: "givenUp", roomId }),
  choose: (roomId: string) => tellStage({ type: "wanted", roomId, why: "chosen" }),
  pin: (roomId: string) => tellStage({ type: "pinned", room: { roomId } }),
  arrive: () => deliver("stream-auto-linked", { userId: "I" }),
};

/** "I" present. After each step stands the notice that is up. */
test.each<[what: string, ...course: [step: string, notice: string | null][]]>([
  ["a press of Start that all see is no news", ["list", null], ["start I2", null], ["stop 2", null]],
  ["the meeting is opened later", ["start I2", null], ["arrive", OWN], ["list I2", OWN], ["stop 2", null]],
  ["somebody else was first", ["list A1 I2", ANNS], ["stop 1", OWN], ["stop 2", null]],
  ["with a meeting opened later, too", ["arrive", null], ["list A1 I2", ANNS], ["stop 2", null]],
  [
    "the first list may not name it yet",
    ["arrive", null],
    ["list", null],
    ["list I2", OWN],
    ["stop 2", null],
  ],
  ["what this page shows doesn't matter", ["list A1 I2", ANNS], ["choose 2", ANNS], ["choose 1", ANNS]],
  ["nor does what it can't play", ["list A1 I2", ANNS], ["giveUp 1", ANNS], ["stop 1", OWN]],
  ["a pin", ["list I2", null], ["start A1", null], ["pin 1", ANNS], ["pin 2", OWN]],
  [
    "between two videos nothing changes",
    ["list A1 I2", ANNS],
    ["goOn A", ANNS],
    ["stop 1", ANNS],
    ["start A3", ANNS],
  ],
])("tells a presenter what all see: %s", (_what, ...course) => {
  let shown: string | null = null;
  vi.spyOn(toast, "warning").mockImplementation((...[title]) => {
    shown = title;
  });
  vi.spyOn(toast, "dismiss").mockImplementation(() => {
    shown = null;
  });
  sharedStore.set(userCell, { id: "I", email: "" });
  const end = followOthersView();
  onTestFinished(() => {
    tellStage({ type: "pinned", room: null });
    changeStreamList(() => NO_STREAMS, { type: "meetingLeft" });
    end();
  });
  for (const [step, notice] of course) {
    const [name, ...given] = step.split(" ");
    (steps[name as keyof typeof steps] as (...given: string[]) => void)(...given);
    expect(shown, step).toBe(notice);
  }
});
