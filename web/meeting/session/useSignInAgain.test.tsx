// @vitest-environment jsdom
import { createRoot } from "react-dom/client";
import { MemoryRouter, useLocation } from "react-router";
import { expect, it, vi } from "vitest";
import { connectWebSocket, getSocket } from "../../realtime/socket";
import { useSignInAgain } from "./useSignInAgain";

vi.mock("socket.io-client", () => import("../../realtime/testSocket"));

function Meeting() {
  useSignInAgain(useLocation().pathname !== "/web/login");
  return useLocation().pathname;
}

it("who was signed out gets a new connection when they sign in again", async () => {
  connectWebSocket("iris", { meetingId: "m1" });
  const ended = getSocket();
  const page = document.createElement("div");
  const root = createRoot(page);
  window.history.replaceState(null, "", "/web/meeting/m1");
  root.render(
    <MemoryRouter initialEntries={["/web/meeting/m1"]}>
      <Meeting />
    </MemoryRouter>,
  );
  await vi.waitFor(() => expect(page.textContent).toBe("/web/login"));
  connectWebSocket("iris", { meetingId: "m1" });
  expect(getSocket()).not.toBe(ended);
  root.unmount();
});
