// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { sharedStore } from "../../stores/sharedStore";
import { detachedMeetingIdAtom } from "../presenting/detachedPipeline";
import { launched } from "./launchedWindow";
import { launchBufferedShare } from "./launchScreenshare";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it("closes the former window through the service too: Teams' frame shares no broadcast channel with it", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("Windows NT 10.0 Teams/25");
  window.history.replaceState(null, "", "/teams/meeting/m1");
  connectWebSocket("iris");
  onTestFinished(disconnectWebSocket);
  const closed = vi.fn();
  testSocket().on("close-popups", closed);
  sharedStore.set(detachedMeetingIdAtom, "m1");
  launched.isOpen = true;
  void launchBufferedShare({ x: 0, y: 0 });
  expect(closed).toHaveBeenCalledWith({ meetingId: "m1" });
});
