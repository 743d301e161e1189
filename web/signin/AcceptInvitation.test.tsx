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
  const { pathname, hash } = useLocation();
  return pathname === "/invitations/accept" ? <AcceptInvitation /> : pathname + hash;
}

const email = "ada@example.com";

/** Returns where the invitation's page leads after a press of this button. */
async function press(label: string, invitedEmail: string) {
  stubResizeObserver();
  authActions.setUser({ id: "ada", email });
  const preview = { status: "pending", orgName: "Bolt", invitedEmail };
  vi.spyOn(workspacesApi, "previewInvite").mockResolvedValue(preview);
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter initialEntries={["/invitations/accept?token=t"]}>
        <Page />
      </MemoryRouter>
    </QueryClientProvider>,
  );
  const button = () => [...host.querySelectorAll("button")].find((one) => one.textContent?.includes(label));
  await vi.waitFor(() => expect(button()).toBeDefined());
  button()?.click();
  await vi.waitFor(() => expect(host.textContent).toMatch(/^\//));
  const shown = host.textContent;
  root.unmount();
  queryClient.clear();
  return shown;
}

it("opens the workspace that somebody joins, and leaves the choice for whom they present as it was", async () => {
  localStorage.setItem("lastWorkspace", "acme");
  vi.spyOn(workspacesApi, "acceptInvite").mockResolvedValue({
    type: "org",
    slug: "bolt",
    organization: null,
  });
  expect(await press("Accept", email)).toBe("/workspaces/bolt");
  expect(localStorage.getItem("lastWorkspace")).toBe("acme");
});

it("names the invited address to the sign-in page, unless its owner asks for a different account", async () => {
  expect(await press("Sign out", "lea@example.com")).toBe("/login#email=lea%40example.com");
  expect(await press("Sign in with a different account", email)).toBe("/login");
});
