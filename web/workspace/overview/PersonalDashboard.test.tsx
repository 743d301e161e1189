// @vitest-environment jsdom

import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { authActions } from "../../account/useAuthActions";
import { usersApi } from "../../api/usersApi";
import { PersonalDashboard } from "./PersonalDashboard";

it("greets somebody whose account has no name", async () => {
  vi.spyOn(usersApi, "getUniqueViewers").mockRejectedValue(new Error("503"));
  authActions.setUser({ id: "ada", email: "ada@example.com" });
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={new QueryClient()}>
      <PersonalDashboard />
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(page.textContent).toContain("Welcome, there!"));
  root.unmount();
});
