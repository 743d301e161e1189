// @vitest-environment jsdom
import { EventEmitter } from "node:events";
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { meetingApi } from "../../api/meetingApi";
import { testRefusal } from "../../api/testRefusal";
import { userCell } from "../../stores/identityState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { useMeetingPermissionsQuery } from "./useMeetingPermissionsQuery";

const socket = Object.assign(new EventEmitter(), { active: false });
vi.mock("../../realtime/useCurrentSocket", () => ({ useCurrentSocket: () => socket }));

function Meeting() {
  const { isLoading, isAuthError } = useMeetingPermissionsQuery("m1");
  return isLoading ? "arriving" : isAuthError ? "signed out" : "here";
}

it.each([
  ["ends the connection", "disconnect", "io server disconnect"],
  ["refuses the connection, as after a night", "connect_error", new Error("unauthorized")],
])("notices the end of the session when the service %s", async (_how, event, reason) => {
  const rights = { canPinStream: false, canDraw: false, canPresent: false };
  vi.spyOn(meetingApi, "getPermissionsMe")
    .mockRejectedValue(testRefusal(401))
    .mockResolvedValueOnce({ permissionRole: "viewer", ...rights });
  sharedStore.set(userCell, { id: "iris", email: "iris@example.com" });
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <Meeting />
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(page.textContent).toBe("here"));
  socket.emit(event, reason);
  await vi.waitFor(() => expect(page.textContent).toBe("signed out"));
  root.unmount();
  queryClient.clear();
});
