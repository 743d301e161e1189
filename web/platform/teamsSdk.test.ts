import { HostClientType } from "@microsoft/teams-js";
import { expect, test, vi } from "vitest";
import { shareToStage } from "./teamsSdk";

const client = vi.hoisted(() => ({ type: "", isSharing: undefined as boolean | undefined, share: vi.fn() }));

vi.mock("@microsoft/teams-js", async (importOriginal) => ({
  ...(await importOriginal<typeof import("@microsoft/teams-js")>()),
  app: { getContext: async () => ({ app: { host: { clientType: client.type } } }) },
  meeting: {
    getAppContentStageSharingState(callback: (error: null, state: { isAppSharing: boolean }) => void) {
      if (client.isSharing !== undefined) callback(null, { isAppSharing: client.isSharing });
    },
    shareAppContentToStage(callback: (error: null) => void) {
      client.share();
      callback(null);
    },
  },
}));

test.each([
  ["an empty stage gets the app", HostClientType.desktop, false, 1],
  ["a stage that shows it already is left alone", HostClientType.desktop, true, 0],
  ["a client that does not respond is asked to share", HostClientType.web, undefined, 1],
  ["an iPhone's word is not trusted", HostClientType.ios, true, 1],
])("%s", async (_rule, type, isSharing, shares) => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  Object.assign(client, { type, isSharing });
  client.share.mockClear();
  const shared = shareToStage("https://app.example/teams/meeting/1");
  await vi.advanceTimersByTimeAsync(2000);
  await shared;
  expect(client.share).toHaveBeenCalledTimes(shares);
});
