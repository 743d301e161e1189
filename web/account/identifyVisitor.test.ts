// @vitest-environment jsdom
import { expect, test, vi } from "vitest";
import { authApi } from "../api/authApi";
import { testRefusal } from "../api/testRefusal";
import { identifyVisitor } from "./identifyVisitor";
import { authActions } from "./useAuthActions";

test("somebody who has signed in isn't the tab's former guest again while a new node doesn't know them", async () => {
  vi.useFakeTimers();
  vi.spyOn(authApi, "loginAsGuest").mockResolvedValue({});
  const ada = { id: "ada", email: "ada@example.com" };
  authActions.setGuest({ id: "g1", name: "Ada" });
  authActions.setUser(ada);
  // The page is loaded anew.
  authActions.clearUser();
  const denied = testRefusal(401);
  vi.spyOn(authApi, "getMe")
    .mockRejectedValueOnce(denied)
    .mockRejectedValueOnce(denied)
    .mockResolvedValue(ada);
  const visitor = identifyVisitor(new AbortController().signal);
  await vi.advanceTimersByTimeAsync(10_000);
  await expect(visitor).resolves.toBe("user");
  vi.useRealTimers();
});
