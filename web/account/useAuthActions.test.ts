// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from "vitest";
import { authApi } from "../api/authApi";
import { testRefusal } from "../api/testRefusal";
import { isGuestSessionPendingAtom } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { rememberUnsentSignOut } from "../stores/unsentSignOut";
import { authActions } from "./useAuthActions";

const GUS = { id: "g1", name: "Gus" };
const isPending = () => sharedStore.get(isGuestSessionPendingAtom);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockReturnValue();
  return () => vi.useRealTimers();
});

test("a guest whose session could not be made gets it a moment later", async () => {
  const login = vi
    .spyOn(authApi, "loginAsGuest")
    .mockRejectedValueOnce(testRefusal(503))
    .mockResolvedValue({});
  authActions.setGuest(GUS);
  await vi.advanceTimersByTimeAsync(500);
  expect(isPending()).toBe(true);
  await vi.advanceTimersByTimeAsync(1_000);
  expect(isPending()).toBe(false);
  expect(login).toHaveBeenCalledTimes(2);
});

test("no guest gets in with the cookie of somebody whose sign-out the service hasn't heard of", async () => {
  const calls: string[] = [];
  vi.spyOn(authApi, "loginAsGuest").mockImplementation(async () => {
    calls.push("join");
    return {};
  });
  vi.spyOn(authApi, "logout").mockImplementation(async () => {
    calls.push("sign out");
    if (calls.length === 1) throw testRefusal(503);
  });
  rememberUnsentSignOut();
  authActions.setGuest({ ...GUS });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(calls).toEqual(["sign out", "sign out", "join"]);
});

test("does not repeat a refused guest session, nor one for a guest who has left", async () => {
  const login = vi.spyOn(authApi, "loginAsGuest").mockRejectedValueOnce(testRefusal(403));
  authActions.setGuest(GUS);
  await vi.advanceTimersByTimeAsync(60_000);
  expect([login.mock.calls.length, isPending()]).toEqual([1, false]);

  login.mockRejectedValue(testRefusal(503));
  authActions.setGuest({ ...GUS });
  authActions.clearAllAuth();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([login.mock.calls.length, isPending()]).toEqual([2, false]);
});
