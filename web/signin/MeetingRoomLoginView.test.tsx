// @vitest-environment jsdom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { authApi } from "../api/authApi";
import { testRefusal } from "../api/testRefusal";
import { currentIdentityAtom, guestCell, userCell } from "../stores/identityState";
import { sharedStore } from "../stores/sharedStore";
import { signedInMark } from "../stores/signedInMark";
import { stubResizeObserver } from "../ui/testResizeObserver";
import { MeetingRoomLoginView } from "./MeetingRoomLoginView";

const ADA = { id: "ada", email: "ada@example.com" };

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  stubResizeObserver();
  vi.spyOn(navigator, "userAgent", "get").mockReturnValue("iPhone");
  vi.spyOn(authApi, "loginAsGuest").mockResolvedValue({});
  vi.spyOn(authApi, "getMe").mockRejectedValue(testRefusal(401));
  sharedStore.set(userCell, null);
  sharedStore.set(guestCell, null);
  signedInMark.set();
  return () => vi.useRealTimers();
});

async function open(platformUserInfo?: { id: string; name: string }) {
  const view = <MeetingRoomLoginView onLogin={async () => {}} platformUserInfo={platformUserInfo} />;
  const page = document.createElement("div");
  const root = createRoot(page);
  onTestFinished(() => act(() => root.unmount()));
  const router = createMemoryRouter([
    { path: "/login", element: view },
    { path: "/", element: "the meeting" },
  ]);
  await act(async () => {
    await router.navigate("/login");
    root.render(<RouterProvider router={router} />);
  });
  return page;
}

test("a phone whose session has ended shows the guest's form at once", async () => {
  expect((await open()).textContent).toContain("Join as guest");
});

test("a phone in a meeting client makes nobody a guest whose session turns up", async () => {
  const page = await open({ id: "p1", name: "Ada" });
  vi.mocked(authApi.getMe).mockResolvedValue(ADA);
  await act(() => vi.advanceTimersByTimeAsync(3_000));
  expect([page.textContent, sharedStore.get(currentIdentityAtom)?.id]).toEqual(["the meeting", "ada"]);
  expect(authApi.loginAsGuest).not.toHaveBeenCalled();
});

test("a page that waits for a sign-in goes on once that was done in another tab", async () => {
  signedInMark.remove();
  const page = await open();
  vi.mocked(authApi.getMe).mockResolvedValue(ADA);
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(page.textContent).toContain("Join as guest");
  signedInMark.set();
  await act(async () => {
    window.dispatchEvent(new StorageEvent("storage", { key: "tessavon-signed-in", newValue: "true" }));
    await vi.advanceTimersByTimeAsync(3_000);
  });
  expect(page.textContent).toBe("the meeting");
});
