// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { MemoryRouter, useLocation } from "react-router";
import { expect, it, vi } from "vitest";
import { guestCell } from "../../stores/identityState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import CreateOrganization from "./CreateOrganization";

function Page() {
  const { pathname } = useLocation();
  return pathname === "/workspaces/onboarding" ? <CreateOrganization /> : pathname;
}

it("asks a guest to sign in", async () => {
  sharedStore.set(guestCell, { id: "guest_1", name: "Kim" });
  const host = document.createElement("div");
  const root = createRoot(host);
  root.render(
    <QueryClientProvider client={queryClient}>
      <MemoryRouter initialEntries={["/workspaces/onboarding"]}>
        <Page />
      </MemoryRouter>
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe("/login"));
  root.unmount();
  sharedStore.set(guestCell, null);
});
