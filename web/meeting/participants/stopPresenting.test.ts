// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { shareLifecycleAtom } from "../../publishing/whip/screenshareState";
import { sharedStore } from "../../stores/sharedStore";
import { stopPresenting } from "./stopPresenting";

it("ends a buffered share that is still connecting", async () => {
  const stop = vi.spyOn(screensharePublisher, "stop").mockResolvedValue();
  await stopPresenting("");
  expect(stop).not.toHaveBeenCalled();
  sharedStore.set(shareLifecycleAtom, { status: "connecting" });
  await stopPresenting("");
  expect(stop).toHaveBeenCalledOnce();
});
