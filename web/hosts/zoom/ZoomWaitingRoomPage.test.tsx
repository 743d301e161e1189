// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, test, vi } from "vitest";
import { sharedStore } from "../../stores/sharedStore";
import { stubResizeObserver } from "../../ui/testResizeObserver";
import ZoomWaitingRoomPage from "./ZoomWaitingRoomPage";
import { setZoomUserContext, zoomMeetingIdAtom } from "./zoomState";

let context = "inMeeting";
vi.mock("../../platform/zoomSdk", () => ({
  getZoomRunningContext: async () => ({ context }),
  startZoomCollaborate: async () => {},
}));
stubResizeObserver();

test("lets the person who starts collaborate mode in, even without a resize", async () => {
  window.history.replaceState({}, "", "/zoom/waiting-room");
  sharedStore.set(zoomMeetingIdAtom, "m1");
  setZoomUserContext({
    participantUUID: "p1",
    screenName: "Noel",
    role: "host",
    status: "authorized",
    isGuest: false,
  });
  const router = createMemoryRouter(
    [
      { path: "/zoom/waiting-room", element: <ZoomWaitingRoomPage /> },
      { path: "*", element: null },
    ],
    { initialEntries: ["/zoom/waiting-room"] },
  );
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(<RouterProvider router={router} />);
  const start = await vi.waitUntil(() =>
    [...page.querySelectorAll("button")].find((one) => one.textContent === "Get started"),
  );
  start.click();
  await vi.waitFor(() => expect(page.textContent).toContain("Entering..."));
  context = "inCollaborate";
  await vi.waitFor(() => expect(router.state.location.pathname).toBe("/zoom/meeting/m1"), {
    timeout: 10_000,
  });
  root.unmount();
});
