// @vitest-environment jsdom
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { createMemoryRouter, RouterProvider } from "react-router";
import { expect, test, vi } from "vitest";
import TeamsLayout from "./TeamsLayout";

const client = vi.hoisted(() => ({ frame: "", isStageUnknown: false, shareToStage: vi.fn(async () => {}) }));
vi.mock("../../platform/teamsSdk", () => ({
  initializeTeams: async () => {},
  readTeamsContext: async () => ({ frame: client.frame, threadId: "19:meeting_Demo1@thread.v2" }),
  isStageUnknown: async () => client.isStageUnknown,
  shareToStage: client.shareToStage,
}));
vi.mock("../../api/authApi", () => ({
  authApi: { getMe: () => Promise.reject(new Error("Signed out")), loginAsGuest: async () => ({}) },
}));

test.each([
  [
    "the stage leads a stranger to the sign-in page",
    "meetingStage",
    null,
    "/teams/login?redirect=%2Fteams%2Fmeeting%2FDemo1",
  ],
  [
    "the stage leads the tab's guest back to the meeting",
    "meetingStage",
    { id: "g1", name: "Gus" },
    "/teams/meeting/Demo1",
  ],
  ["the side panel shares to the stage once", "sidePanel", null, "/teams/side-panel"],
  ["an iPad's side panel leaves that to its person", "iPad", null, "/teams/side-panel?offered=Demo1"],
])("%s", async (_name, frame, guest, page) => {
  client.isStageUnknown = frame === "iPad";
  client.frame = client.isStageUnknown ? "sidePanel" : frame;
  client.shareToStage.mockClear();
  if (guest) sessionStorage.setItem("guest-info", JSON.stringify(guest));
  const router = createMemoryRouter([{ path: "/teams/*", element: <TeamsLayout /> }], {
    initialEntries: ["/teams"],
  });
  const root = createRoot(document.createElement("div"));
  root.render(
    <StrictMode>
      <RouterProvider router={router} />
    </StrictMode>,
  );
  await vi.waitFor(() => {
    const { pathname, search } = router.state.location;
    expect(pathname + search).toBe(page);
  });
  expect(client.shareToStage).toHaveBeenCalledTimes(frame === "sidePanel" ? 1 : 0);
  root.unmount();
});
