// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { stageStateAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { mutedAtom, volumeAtom } from "../../stores/viewerSound";
import { stubResizeObserver } from "../../ui/testResizeObserver";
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
async function show(
  source: Partial<StageSource>,
  video: HTMLVideoElement | null = null,
): Promise<HTMLElement> {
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
        videoRef={{ current: video }}
        stream={{ roomId: "7" } as StreamEntry}
        watermark={undefined}
        isMuted
        showOverlay
        drawTool={null}
        strokeColor="#000000"
        strokeWidth={0.005}
        strokeTTL={10_000}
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

test("a film that may be over has one cover, also when its loop runs dry", async () => {
  const page = await show({ hasPicture: true, isPerhapsOver: true, buffering: {} });
  expect(page.querySelectorAll("[role=status]")).toHaveLength(1);
});

test("a film that may be over stays silent when the viewer turns the sound up", async () => {
  stubResizeObserver();
  const video = document.createElement("video");
  await show({ view: "the film", hasPicture: true, isPerhapsOver: true }, video);
  await act(async () => {
    sharedStore.set(volumeAtom, 0.5);
    sharedStore.set(mutedAtom, false);
  });
  expect(video).toMatchObject({ volume: 0.5, muted: true });
});
