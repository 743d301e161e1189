// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { testRefusal } from "../../api/testRefusal";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { sharedStore } from "../../stores/sharedStore";
import { detachedMeetingIdAtom } from "../presenting/detachedPipeline";
import { launched } from "./launchedWindow";
import { launchBufferedShare } from "./launchScreenshare";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
vi.mock("../../platform/teamsSdk", () => ({ openTeamsWindow: async () => {} }));

it("closes the former window through the service too: Teams' frame shares no broadcast channel with it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Windows NT 10.0 Teams/25");
  window.history.replaceState(null, "", "/teams/meeting/m1");
  connectWebSocket("iris");
  onTestFinished(disconnectWebSocket);
  const closed = vi.fn();
  testSocket().on("close-popups", closed);
  sharedStore.set(detachedMeetingIdAtom, "m1");
  launched.state = "open";
  vi.spyOn(authApi, "generateAuthCode").mockResolvedValue({ code: "once" });
  await launchBufferedShare({ x: 0, y: 0 });
  expect(closed).toHaveBeenCalledWith({ meetingId: "m1" });
});

it("gives the window its sign-in code also when the service was away for a moment", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("navigator", { mediaDevices: {}, userAgent: "" });
  window.history.replaceState(null, "", "/google-meet/meeting/m1");
  launched.state = "closed";
  vi.spyOn(authApi, "generateAuthCode")
    .mockRejectedValueOnce(testRefusal(502))
    .mockResolvedValue({ code: "once" });
  const blank = { closed: false, location: { href: "" } };
  vi.spyOn(window, "open").mockReturnValue(blank as unknown as Window);
  const launch = launchBufferedShare({ x: 0, y: 0 });
  await vi.advanceTimersByTimeAsync(1_000);
  await launch;
  expect(blank.location.href).toContain("authcode=once");
});
