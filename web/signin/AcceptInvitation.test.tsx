// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { MemoryRouter, useLocation } from "react-router";
import { expect, it, vi } from "vitest";
import { authActions } from "../account/useAuthActions";
import { workspacesApi } from "../api/workspacesApi";
import { queryClient } from "../stores/queryClient";
import { stubResizeObserver } from "../ui/testResizeObserver";
import AcceptInvitation from "./AcceptInvitation";

function Page() {
  const { pathname } = useLocation();
  return pathname === "/invitations/accept" ? <AcceptInvitation /> : pathname;
}

it("opens the workspace that somebody joins, and leaves the choice for whom they present as it was", async () => {
  stubResizeObserver();
  const email = "ada@example.com";
  authActions.setUser({ id: "ada", email });
  localStorage.setItem("lastWorkspace", "acme");
  const preview = { status: "pending", orgName: "Bolt", invitedEmail: email };
  vi.spyOn(workspacesApi, "previewInvite").mockResolvedValue(preview);
  vi.spyOn(workspacesApi, "acceptInvite").mockResolvedValue("bolt");
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter initialEntries={["/invitations/accept?token=t"]}>
        <Page />
      </MemoryRouter>
    </QueryClientProvider>,
  );
  const button = () =>
    [...host.querySelectorAll("button")].find((one) => one.textContent?.includes("Accept"));
  await vi.waitFor(() => expect(button()).toBeDefined());
  button()?.click();
  await vi.waitFor(() => expect(host.textContent).toMatch(/^\//));
  expect([host.textContent, localStorage.getItem("lastWorkspace")]).toEqual(["/workspaces/bolt", "acme"]);
  root.unmount();
});
