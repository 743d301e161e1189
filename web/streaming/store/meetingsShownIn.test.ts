// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { heldRoomAtom } from "../../stores/activityState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { warnOfSeveralMeetings } from "./meetingsShownIn";
import { connectedPlatformsAtom } from "./openMeetings";

test("warns when a presentation reaches a second meeting, at its start and later, once for each", () => {
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  const dismiss = vi.spyOn(toast, "dismiss").mockReturnValue(undefined as never);
  const end = warnOfSeveralMeetings();
  const texts = () => warn.mock.calls.map(([, body]) => body);
  sharedStore.set(connectedPlatformsAtom, { morning: "web", review: "zoom" });
  expect(texts()).toEqual([]);

  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "engine" });
  expect(texts()).toEqual(["Web “morning”, Zoom “review”"]);
  // The connection to the service was lost for a moment.
  sharedStore.set(connectedPlatformsAtom, {});
  sharedStore.set(connectedPlatformsAtom, { morning: "web", review: "zoom" });
  expect(texts()).toHaveLength(1);
  expect(dismiss, "the warning stays while it is true").not.toHaveBeenCalled();
  sharedStore.set(connectedPlatformsAtom, { morning: "web", review: "zoom", stranger: "web" });
  expect(texts()).toHaveLength(2);

  sharedStore.set(connectedPlatformsAtom, { review: "zoom" });
  expect(dismiss).toHaveBeenCalledTimes(1);
  end();
});
