// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, it, vi } from "vitest";
import { authApi } from "../../api/authApi";
import { meetingApi } from "../../api/meetingApi";
import { heldRoomAtom } from "../../stores/activityState";
import { currentIdentityAtom, guestCell, userCell } from "../../stores/identityState";
import { sharedStore } from "../../stores/sharedStore";
import "../../streaming/streaming";
import { BlockScreen } from "./BlockScreen";

it.each(["guest", "account"])("a refused %s is signed out before the sign-in page asks", async (who) => {
  vi.spyOn(meetingApi, "disconnect").mockResolvedValue();
  vi.spyOn(authApi, "clearGuestSession").mockResolvedValue();
  const logout = vi.spyOn(authApi, "logout").mockClear().mockResolvedValue();
  const release = vi.spyOn(meetingApi, "releasePublisherSeat").mockResolvedValue();
  sharedStore.set(heldRoomAtom, { roomId: "5", pipeline: "buffered", isElsewhere: true });
  const ada = { id: "1", name: "Ada", email: "ada@acme.example" };
  if (who === "guest") sharedStore.set(guestCell, ada);
  else sharedStore.set(userCell, ada);
  const router = createMemoryRouter([
    { path: "/", element: <BlockScreen block={{ roomId: "5", reason: "guest_access" }} /> },
    { path: "*", element: null },
  ]);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<RouterProvider router={router} />);
  (await vi.waitUntil(() => page.querySelector("button"))).click();
  await vi.waitFor(() => expect(router.state.location.pathname).toBe("/login"));
  expect(sharedStore.get(currentIdentityAtom), "it would lead straight back").toBeNull();
  await vi.waitFor(() => expect(logout).toHaveBeenCalledTimes(who === "guest" ? 0 : 1));
  expect(release, "another device presents that film").not.toHaveBeenCalled();
  root.unmount();
});

it.each([
  ["/web/meeting/a", "Learn more"],
  ["/google-meet/meeting/a", "Continue to the presentation"],
])("at %s a viewer without hardware DRM is offered %j", async (path, action) => {
  window.history.replaceState(null, "", path);
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<BlockScreen block={{ roomId: "5", reason: "hardware_drm_unsupported" }} />);
  await vi.waitUntil(() => page.querySelector("button"));
  expect(Array.from(page.querySelectorAll("button"), (button) => button.textContent)).toEqual([action]);
  root.unmount();
});
