// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { sharedStore } from "../stores/sharedStore";
import { type UploadQueueItem, uploadQueueAtom } from "../stores/uploadQueueState";
import { loginToMeeting } from "./loginWithProvider";

it("signs in beside a page whose uploads would end with it", async () => {
  const upload = { id: "a", source: "local", fileName: "a.mov", status: "processing", progress: 62 };
  sharedStore.set(uploadQueueAtom, [upload as UploadQueueItem]);
  const tab = { opener: window };
  const open = vi.spyOn(window, "open").mockReturnValue(tab as unknown as Window);
  expect(await loginToMeeting("google", "/web/meeting/m1")).toBe(false);
  expect([open.mock.calls[0]?.[0], tab.opener]).toEqual([
    "/api/v1/auth/auth0/login?connection=google&from=web&redirect_url=%2Fweb%2Fmeeting%2Fm1",
    null,
  ]);
});
