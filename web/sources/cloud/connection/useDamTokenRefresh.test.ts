// @vitest-environment jsdom
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { damApi } from "../../../api/damApi";
import { testRefusal } from "../../../api/testRefusal";
import { sharedStore } from "../../../stores/sharedStore";
import {
  damAuthFailedAtomFamily,
  damSessionActions,
  damTokenExpiryAtomFamily,
} from "../../../streaming/store/damSessions";
import { checkConnection } from "./providerConnection";
import { keepTokenFresh } from "./useDamTokenRefresh";

const refusal = testRefusal(401);

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockReturnValue();
  damSessionActions.setAuthFailed("box", false);
});
afterEach(() => void vi.useRealTimers());

it.each([
  ["one that ends soon at once", 299, 0, 1],
  ["a longer one at the next check", 301, 299, 0],
  ["a longer one at the next check", 301, 300, 1],
  ["none that has ended", -1, 600, 0],
])("refreshes %s (%i s left, after %i s)", async (_rule, leftSeconds, afterSeconds, refreshes) => {
  const refresh = vi.spyOn(damApi, "refreshToken").mockResolvedValue({ success: true, expiresAt: 9e15 });
  const stop = keepTokenFresh("box", Date.now() + leftSeconds * 1000);
  await vi.advanceTimersByTimeAsync(afterSeconds * 1000);
  expect(refresh).toHaveBeenCalledTimes(refreshes);
  if (refreshes) expect(sharedStore.get(damTokenExpiryAtomFamily("box"))).toBe(9e15);
  stop?.();
});

it("marks the session as expired when the provider refuses, and only then", async () => {
  const refresh = vi.spyOn(damApi, "refreshToken").mockRejectedValue(new Error("offline"));
  const stop = keepTokenFresh("box", Date.now() + 299_000);
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(damAuthFailedAtomFamily("box"))).toBe(false);
  stop?.();
  refresh.mockRejectedValue(refusal);
  keepTokenFresh("box", Date.now() + 299_000)?.();
  await vi.advanceTimersByTimeAsync(0);
  expect(sharedStore.get(damAuthFailedAtomFamily("box"))).toBe(true);
});

it("takes an answer without a token for a failure, and keeps the expiry that it knows", async () => {
  vi.spyOn(damApi, "refreshToken").mockResolvedValue({ success: false, expiresAt: null });
  damSessionActions.setTokenExpiry("box", 123);
  vi.spyOn(damApi, "checkStatus").mockResolvedValue({
    authenticated: true,
    needsRefresh: true,
    expiresAt: 123,
  });
  expect(await checkConnection("box")).toEqual({ kind: "disconnected" });
  expect(sharedStore.get(damTokenExpiryAtomFamily("box"))).toBe(123);
});
