// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { EMPTY_STAGE, type StageState, stageRoomAtom, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { tellRoomEvent } from "../streams/roomEvents";
import { LastFrame } from "./LastFrame";

const video = document.createElement("video");
for (const [name, value] of [
  ["videoWidth", 640],
  ["videoHeight", 360],
] as const) {
  Object.defineProperty(video, name, { value });
}
const show = (state: StageState | null) => sharedStore.set(stageStateAtom, state && { roomId: "1", state });
const end = (presenterId: string, goesOn: boolean, isInDoubt?: boolean) =>
  tellRoomEvent("presentation-over", { presenterId, goesOn, isInDoubt });

const leave = () =>
  sharedStore.set(stageRoomAtom, { ...EMPTY_STAGE, shown: { presenterId: "ann", why: "first" } });

beforeEach(() => {
  sharedStore.set(stageRoomAtom, EMPTY_STAGE);
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockReturnValue({ drawImage() {} } as never);
});

it.each<[when: string, steps: (() => unknown)[], isShown: boolean, mediaKeys?: object]>([
  ["until the next video is there", [() => show(null), () => show("loading")], true],
  ["no longer than that", [() => show(null), () => show("loading"), () => show("playing")], false],
  ["while the former video is still there", [() => vi.advanceTimersByTime(1_000)], true],
  ["not over a video that goes on after all", [() => vi.advanceTimersByTime(2_000)], false],
  ["not when the next video never comes", [() => show(null), () => vi.advanceTimersByTime(10_000)], false],
  ["not after its presenter has stopped", [() => show(null), () => end("ann", false)], false],
  ["although somebody else has stopped", [() => show(null), () => end("ben", false)], true],
  ["not after a doubtful notice, while the video goes on", [() => end("ann", true, true)], false],
  ["after a doubtful notice, once the video is gone", [() => end("ann", true, true), () => show(null)], true],
  [
    "after a doubtful notice, as soon as nothing is on the stage",
    [() => end("ann", true, true), leave],
    true,
  ],
  ["not of a protected video, which is drawn black", [() => show(null)], false, {}],
])("shows the last frame %s", (when, steps, isShown, mediaKeys) => {
  Object.assign(video, { mediaKeys });
  const host = document.createElement("div");
  const root = createRoot(host);
  onTestFinished(() => {
    act(() => root.unmount());
    vi.useRealTimers();
  });
  show("playing");
  act(() =>
    root.render(
      <LastFrame videoRef={{ current: video }} stageRef={{ current: null }} watermark={undefined} />,
    ),
  );
  if (!when.includes("doubtful")) act(() => end("ann", true));
  for (const step of steps) act(() => void step());
  expect(host.querySelector("canvas") !== null).toBe(isShown);
});
