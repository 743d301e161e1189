// @vitest-environment jsdom
import { expect, it, onTestFinished, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { testRefusal } from "../../api/testRefusal";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { ownBufferedScreenshareRoomIdAtom } from "../../stores/meetingRoomState";
import { sharedStore } from "../../stores/sharedStore";
import { toast } from "../../ui/toast";
import { detachedMeetingIdAtom } from "../presenting/detachedPipeline";
import { launched } from "./launchedWindow";
import { launchBufferedShare } from "./launchScreenshare";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
const teams = vi.hoisted(() => ({ openTeamsWindow: async () => {} }));
vi.mock("../../platform/teamsSdk", async (importOriginal) => ({
  ...(await importOriginal<typeof import("../../platform/teamsSdk")>()),
  openTeamsWindow: () => teams.openTeamsWindow(),
}));

const zoom = vi.hoisted(() => ({ openZoomUrl: vi.fn(async () => {}) }));
vi.mock("../../platform/zoomSdk", async (importOriginal) => ({
  ...(await importOriginal<typeof import("../../platform/zoomSdk")>()),
  ...zoom,
}));

it("shares from the browser where Zoom's own view on a Mac refuses every capture", async () => {
  onTestFinished(() => void vi.unstubAllGlobals());
  // WebKit's words, which a closed picker has, too.
  const refusal = new DOMException("The request is not allowed by the user agent", "NotAllowedError");
  vi.stubGlobal("navigator", {
    mediaDevices: { getDisplayMedia: () => Promise.reject(refusal) },
    platform: "MacIntel",
    userAgent: "",
  });
  window.history.replaceState(null, "", "/zoom/meeting/m1");
  vi.spyOn(authApi, "generateAuthCode").mockResolvedValue({ code: "once" });
  await launchBufferedShare({ x: 0, y: 0 });
  expect(zoom.openZoomUrl).toHaveBeenCalledWith({ url: expect.stringContaining("authcode=once") });
});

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

it.each([
  ["Meet's page", "/google-meet/meeting/m1", "", 1],
  ["Teams", "/teams/meeting/m1", "FailedToOpenWindow", 1],
  ["nobody: its person has closed it in Teams", "/teams/meeting/m1", "CancelledByUser", 0],
])("tells that the browser has blocked the window of %s", async (_client, path, reason, notices) => {
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("navigator", { mediaDevices: {}, userAgent: "" });
  window.history.replaceState(null, "", path);
  launched.state = "closed";
  vi.spyOn(authApi, "generateAuthCode").mockResolvedValue({ code: "once" });
  vi.spyOn(window, "open").mockReturnValue(null);
  teams.openTeamsWindow = () => Promise.reject(new Error(reason));
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  warn.mockClear();
  await launchBufferedShare({ x: 0, y: 0 });
  expect(warn).toHaveBeenCalledTimes(notices);
});

it.each([
  ["has no screen capture", {}],
  [
    "can't start the capture",
    { getDisplayMedia: () => Promise.reject(new DOMException("Error starting capture", "AbortError")) },
  ],
])("answers each press where the browser %s", async (_fault, mediaDevices) => {
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("navigator", { mediaDevices, userAgent: "" });
  window.history.replaceState(null, "", "/meeting/m1");
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  warn.mockClear();
  await launchBufferedShare({ x: 0, y: 0 });
  await launchBufferedShare({ x: 0, y: 0 });
  expect(warn).toHaveBeenCalledTimes(2);
});

it.each([
  ["says that the window can't pick anything else while it shares", "5", 1],
  ["only brings the window forward while it shares nothing", null, 0],
])("%s", async (_rule, liveRoomId, notices) => {
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal("navigator", { mediaDevices: {}, userAgent: "" });
  window.history.replaceState(null, "", "/google-meet/meeting/m1");
  const focus = vi.fn();
  Object.assign(launched, { state: "open", handle: { closed: false, focus } });
  onTestFinished(() => void Object.assign(launched, { state: "closed", handle: null }));
  sharedStore.set(ownBufferedScreenshareRoomIdAtom, liveRoomId);
  onTestFinished(() => sharedStore.set(ownBufferedScreenshareRoomIdAtom, null));
  const warn = vi.spyOn(toast, "warning").mockReturnValue(undefined as never);
  warn.mockClear();
  await launchBufferedShare({ x: 0, y: 0 });
  expect([focus.mock.calls.length, warn.mock.calls.length]).toEqual([1, notices]);
});
