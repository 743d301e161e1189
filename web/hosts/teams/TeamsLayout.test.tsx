// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, test, vi } from "vitest";
import TeamsLayout from "./TeamsLayout";

vi.mock("../../platform/teamsSdk", () => ({
  initializeTeams: async () => {},
  readTeamsContext: async () => ({ frame: "meetingStage", threadId: "19:meeting_Demo1@thread.v2" }),
}));
vi.mock("../../api/authApi", () => ({
  authApi: { getMe: () => Promise.reject(new Error("Signed out")), loginAsGuest: async () => ({}) },
}));

test.each([
  ["a stranger to the sign-in page", null, "/teams/login?redirect=%2Fteams%2Fmeeting%2FDemo1"],
  ["the tab's guest back to the meeting", { id: "g1", name: "Gus" }, "/teams/meeting/Demo1"],
])("the stage leads %s", async (_name, guest, page) => {
  if (guest) sessionStorage.setItem("guest-info", JSON.stringify(guest));
  const router = createMemoryRouter([{ path: "/teams/*", element: <TeamsLayout /> }], {
    initialEntries: ["/teams"],
  });
  const root = createRoot(document.createElement("div"));
  root.render(<RouterProvider router={router} />);
  await vi.waitFor(() => {
    const { pathname, search } = router.state.location;
    expect(pathname + search).toBe(page);
  });
  root.unmount();
});
