// @vitest-environment jsdom
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { testRefusal } from "../../api/testRefusal";
import { connectWebSocket, disconnectWebSocket } from "../../realtime/socket";
import { testSocket } from "../../realtime/testSocket";
import type { SessionUser } from "../../stores/identityState";
import { onSignedOut } from "./useDetachedShare";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

it.each([
  ["a sign-out in another window", "io server disconnect", false, 1],
  ["a node of the service that ends", "io server disconnect", true, 0],
  ["a lost network", "transport close", false, 0],
  ["a node that doesn't know the session yet", "io server disconnect", false, 0, "b"],
])("tells %s from other ends of the connection", async (_what, reason, isSignedIn, calls, next = "") => {
  const session = vi.spyOn(authApi, "getMe");
  if (isSignedIn) session.mockResolvedValue({ id: "iris" } as SessionUser);
  else session.mockRejectedValue(testRefusal(401));
  connectWebSocket("iris");
  testSocket().open("a");
  const leave = vi.fn();
  const unsubscribe = onSignedOut(leave);
  testSocket().lose(reason);
  if (next) testSocket().open(next);
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(leave).toHaveBeenCalledTimes(calls);
  unsubscribe();
  disconnectWebSocket();
});
