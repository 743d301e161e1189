// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { mixpanelService } from "../../analytics/service";
import { pausedRecently, setAnalyticsActor, withPlaybackAnalytics } from "./playbackAnalytics";
import { NOOP_PLAYBACK_CONTROLS } from "./playbackState";

test("controls are tracked with their context, and the press hold passes through", () => {
  const track = vi.spyOn(mixpanelService, "track").mockImplementation(() => {});
  const previous = vi.fn();
  const controls = withPlaybackAnalytics(
    { ...NOOP_PLAYBACK_CONTROLS, previous, pressHold: () => true },
    () => ({
      pipeline: "s3",
      roomId: "r1",
      mediaTime: 1.23456,
    }),
  );
  setAnalyticsActor("grant");
  controls.previous(1.19456);
  controls.pause();
  expect(controls.pressHold()).toBe(true);
  expect(previous).toHaveBeenCalledWith(1.19456);
  expect(track.mock.calls).toMatchObject([
    ["meetingRoomStep", { direction: "backward", seekTarget: 1.195, mediaTime: 1.235, actor: "grant" }],
    ["meetingRoomPause", { pipeline: "s3", roomId: "r1" }],
  ]);
  expect([0, 5001].map((ms) => pausedRecently("r1", performance.now() + ms))).toEqual([true, false]);
});
