import { expect, it, onTestFinished, vi } from "vitest";
import type { PipelineName } from "../../stores/selectedSource";
import { toast } from "../../ui/toast";
import type { SeatEnd } from "./heldSeat";
import { showSeatEnd } from "./showSeatEnd";

const recordOf = (pipeline: PipelineName) => ({ pipeline, roomId: "R", sources: [], connections: [] });

it.each<Pick<SeatEnd, "how" | "reason">>([
  { how: "refused", reason: "seat_lost" },
  { how: "refused", reason: "no_video_room" },
  { how: "refused", reason: "of a newer service" },
  { how: "superseded" },
])("keeps the notice for a presenter who looks at another program: %o", (end) => {
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  showSeatEnd({ record: recordOf("engine"), ...end });
  expect(warning).toHaveBeenCalledExactlyOnceWith(
    expect.any(String),
    expect.any(String),
    expect.objectContaining({ autoClose: false }),
  );
});

it.each([
  { where: "the console", window: { desktopAPI: {} }, notices: 1 },
  { where: "a meeting, which tells of changed permissions itself", window: {}, notices: 0 },
])("doesn't ask to start again a share that may no longer be presented, in $where", (given) => {
  vi.stubGlobal("window", given.window);
  onTestFinished(() => void vi.unstubAllGlobals());
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  const info = vi.spyOn(toast, "info").mockReturnValue();
  showSeatEnd({ record: recordOf("screenshare"), how: "released", reason: "present-revoked" });
  expect(warning).not.toHaveBeenCalled();
  expect(info).toHaveBeenCalledTimes(given.notices);
});

it("doesn't ask to start again a share that its presenter has stopped from another window", () => {
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  const dismiss = vi.spyOn(toast, "dismiss").mockReturnValue();
  showSeatEnd({ record: recordOf("screenshare"), how: "released" });
  expect(warning).not.toHaveBeenCalled();
  expect(dismiss, "of its lost connection").toHaveBeenCalledWith("stream-connection");
});

it.each([
  ["meeting-disconnected", "because you left the meeting"],
  [undefined, "Another stream took over your presenter seat"],
])("says why a share has ended: %s", (reason, text) => {
  const warning = vi.spyOn(toast, "warning").mockReturnValue();
  showSeatEnd({ record: recordOf("screenshare"), how: "superseded", reason });
  expect(warning.mock.lastCall?.[1]).toContain(text);
});
