// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authActions } from "../../account/useAuthActions";
import { authApi } from "../../api/authApi";
import { apiClient } from "../../api/client";
import { meetingApi } from "../../api/meetingApi";
import { ensurePlaybackCookie, setActivePlaybackScope } from "../../api/playbackAuth";
import { testRefusal } from "../../api/testRefusal";
import { connectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import { heldRoomAtom } from "../../stores/activityState";
import { userCell } from "../../stores/identityState";
import { meetingPermissionsAtom } from "../../stores/meetingRoomState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { participantsStore } from "../participants/participantsState";
import { useMeetingPermissionsQuery } from "./useMeetingPermissionsQuery";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));
connectWebSocket("iris");
const socket = testSocket();

function Meeting() {
  const { isLoading, isAuthError } = useMeetingPermissionsQuery("m1");
  return isLoading ? "arriving" : isAuthError ? "signed out" : "here";
}

const open = () => {
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <Meeting />
    </QueryClientProvider>,
  );
  return { page, root };
};

it("opens a guest's session anew when the service doesn't know it any more", async () => {
  const login = vi.spyOn(authApi, "loginAsGuest").mockResolvedValue({});
  authActions.setGuest({ id: "guest_1", name: "Kim" });
  const { page, root } = open();
  await vi.waitFor(() => expect(login).toHaveBeenCalledTimes(1));
  await vi.waitFor(() => {
    socket.emit("connect_error", new Error("unauthorized"));
    expect(login.mock.calls.length).toBeGreaterThan(1);
  });

  // Refused, they must not keep the live video either.
  login.mockRejectedValue(testRefusal(403));
  await vi.waitFor(() => {
    socket.emit("disconnect", "io server disconnect");
    expect(page.textContent).toBe("signed out");
  });
  root.unmount();
  authActions.clearAllAuth();
});

const IRIS = { id: "iris", email: "iris@example.com" };
const RIGHTS = { permissionRole: "viewer", canPinStream: false, canDraw: false, canPresent: true } as const;

it("stays in the meeting when a node that doesn't know the session ends the connection", async () => {
  const ask = vi.spyOn(meetingApi, "getPermissionsMe").mockResolvedValue(RIGHTS);
  vi.spyOn(authApi, "getMe").mockResolvedValue(IRIS);
  sharedStore.set(userCell, IRIS);
  const { page, root } = open();
  await vi.waitFor(() => expect(page.textContent).toBe("here"));
  vi.useFakeTimers();
  ask.mockClear();
  ask.mockRejectedValueOnce(testRefusal(401)).mockRejectedValueOnce(testRefusal(401));
  socket.emit("disconnect", "io server disconnect");
  await vi.advanceTimersByTimeAsync(10_000);
  expect([ask.mock.calls.length, page.textContent]).toEqual([3, "here"]);
  vi.useRealTimers();
  root.unmount();
  queryClient.clear();
});

it("keeps a permission that is given while the page asks for its permissions", async () => {
  vi.spyOn(meetingApi, "getPermissionsMe").mockImplementation(async () => {
    participantsStore.updateViewerPermissions(IRIS.id, { ...RIGHTS, canDraw: true });
    return RIGHTS;
  });
  sharedStore.set(userCell, IRIS);
  const { page, root } = open();
  await vi.waitFor(() => expect(page.textContent).toBe("here"));
  expect(sharedStore.get(meetingPermissionsAtom).canDraw).toBe(true);
  root.unmount();
  queryClient.clear();
  participantsStore.clearParticipants();
});

it("shows a room that had no answer about permissions while it asks again", async () => {
  vi.useFakeTimers();
  vi.spyOn(meetingApi, "getPermissionsMe").mockRejectedValue(testRefusal(503));
  sharedStore.set(userCell, IRIS);
  const { page, root } = open();
  await vi.advanceTimersByTimeAsync(12_000);
  for (let second = 0; second < 30; second += 1) {
    expect(page.textContent).toBe("here");
    await vi.advanceTimersByTimeAsync(1_000);
  }
  vi.useRealTimers();
  root.unmount();
  queryClient.clear();
});

it.each([
  ["ends the connection", "disconnect", "io server disconnect"],
  ["refuses the connection, as after a night", "connect_error", new Error("unauthorized")],
])("notices the end of the session when the service %s", async (_how, event, reason) => {
  vi.spyOn(meetingApi, "getPermissionsMe").mockResolvedValue(RIGHTS);
  vi.spyOn(authApi, "getMe").mockRejectedValue(testRefusal(401));
  sharedStore.set(userCell, IRIS);
  const { page, root } = open();
  await vi.waitFor(() => expect(page.textContent).toBe("here"));
  socket.emit(event, reason);
  await vi.waitFor(() => expect(page.textContent).toBe("signed out"));
  root.unmount();
  queryClient.clear();
});

it("a refused media cookie signs a viewer out, but ends no presentation", async () => {
  vi.spyOn(meetingApi, "getPermissionsMe").mockResolvedValue(RIGHTS);
  vi.spyOn(apiClient, "adapter").mockRejectedValue(testRefusal(401));
  const ask = vi.spyOn(authApi, "getMe").mockRejectedValue(testRefusal(401));
  ask.mockClear();
  sharedStore.set(userCell, IRIS);
  const { page, root } = open();
  await vi.waitFor(() => expect(page.textContent).toBe("here"));
  setActivePlaybackScope({ kind: "viewer", roomId: "7" });
  sharedStore.set(heldRoomAtom, { roomId: "7", pipeline: "screenshare" });
  await ensurePlaybackCookie({ oneShot: true });
  expect(ask).not.toHaveBeenCalled();
  sharedStore.set(heldRoomAtom, null);
  await ensurePlaybackCookie({ oneShot: true });
  await vi.waitFor(() => expect(page.textContent).toBe("signed out"));
  root.unmount();
  queryClient.clear();
});
