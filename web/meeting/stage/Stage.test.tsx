// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, test, vi } from "vitest";
import type { StreamEntry } from "../../realtime/events/streams";
import { Stage } from "./Stage";
import type { StageSource } from "./stageSource";
import { WatchSession } from "./watchSession";

test.each([
  ["asks for the tap that some videos need", true],
  ["waits for a 3D scene, which no tap starts", false],
])("on an iPhone, a stage that loads %s", async (_rule, hasVideo) => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("iPhone");
  const loading = {
    hasVideo,
    view: null,
    sourceKey: "7",
    hasPicture: false,
    hasFailed: false,
    buffering: null,
  };
  const page = document.createElement("div");
  const root = createRoot(page);
  await act(async () =>
    root.render(
      <Stage
        ref={null}
        source={{ ...loading, isPaused: false, watched: null } as StageSource}
        meetingId="m"
        client={null}
        videoRef={{ current: null }}
        stream={{ roomId: "7" } as StreamEntry}
        watermark={undefined}
        isMuted
        showOverlay
        isReadOnlyPlayback
        drawTool={null}
        strokeColor="#000000"
        session={new WatchSession()}
      />,
    ),
  );
  await act(() => vi.advanceTimersByTimeAsync(4_000));
  expect(page.textContent?.includes("Tap to play")).toBe(hasVideo);
  await act(async () => root.unmount());
  vi.useRealTimers();
});
