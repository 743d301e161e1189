// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { EMPTY_STAGE, stageRoomAtom, stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { Stage } from "./Stage";
import type { StageSource } from "./stageSource";
import { WatchSession } from "./watchSession";

const LOADING = {
  view: null,
  sourceKey: "7",
  hasPicture: false,
  hasFailed: false,
  buffering: null,
  isPaused: false,
  watched: null,
};

/** Shows this source until the test ends. */
async function show(source: Partial<StageSource>): Promise<HTMLElement> {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  const page = document.createElement("div");
  const root = createRoot(page);
  await act(async () =>
    root.render(
      <Stage
        ref={null}
        source={{ ...LOADING, ...source }}
        meetingId="m"
        client={null}
        videoRef={{ current: null }}
        stream={{ roomId: "7" } as StreamEntry}
        watermark={undefined}
        isMuted
        showOverlay
        drawTool={null}
        strokeColor="#000000"
        session={new WatchSession()}
      />,
    ),
  );
  onTestFinished(async () => {
    await act(async () => root.unmount());
    vi.useRealTimers();
  });
  return page;
}

test.each([
  ["asks for the tap that some videos need", true],
  ["waits for a 3D scene, which no tap starts", false],
])("on an iPhone, a stage that loads %s", async (_rule, hasVideo) => {
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("iPhone");
  const page = await show({ hasVideo });
  await act(() => vi.advanceTimersByTimeAsync(4_000));
  expect(page.textContent?.includes("Tap to play")).toBe(hasVideo);
});

test("the page's reports tell presenters of a connection that is too slow for the film", async () => {
  await show({ hasPicture: true, buffering: { isTooSlow: true } });
  expect(sharedStore.get(stageStateAtom)).toMatchObject({ state: "stalled", notice: "slow-connection" });
});

test.each<[rule: string, isPaused: boolean, sleptMs: number, lostForMs: number, isCovered: boolean]>([
  ["a paused film stays through a short outage", true, 0, 100_000, false],
  ["a paused film is covered in a long one, as it may be over", true, 0, 130_000, true],
  ["a paused film is covered soon on a computer that has slept", true, 3_600_000, 1_000, true],
  ["a film that plays ends with its buffer", false, 0, 130_000, false],
])("%s", async (_rule, isPaused, sleptMs, lostForMs, isCovered) => {
  const setCurrent = (isCurrent: boolean) =>
    act(async () => sharedStore.set(stageRoomAtom, { ...EMPTY_STAGE, isCurrent }));
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
  await setCurrent(true);
  const annotatedFile = { assetId: "a", isProtected: false };
  const page = await show({ hasPicture: true, isPaused, annotatedFile });
  const hasCover = () => page.querySelector("[role=status]") !== null;
  await pass(300_000);
  vi.setSystemTime(Date.now() + sleptMs);
  await pass(10_000);
  expect(hasCover()).toBe(false);
  await setCurrent(false);
  await pass(lostForMs);
  expect(hasCover()).toBe(isCovered);
  await setCurrent(true);
  expect(hasCover()).toBe(false);
});
