// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { screensharePublisher } from "../../publishing/whip/screensharePublisher";
import { setTestShare } from "../../publishing/whip/testShare";
import { stopPresenting } from "./stopPresenting";

it("ends a buffered share that is still connecting", async () => {
  const stop = vi.spyOn(screensharePublisher, "stop").mockResolvedValue();
  await stopPresenting("");
  expect(stop).not.toHaveBeenCalled();
  setTestShare("starting");
  await stopPresenting("");
  expect(stop).toHaveBeenCalledOnce();
});
