// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { apiClient } from "../api/client";
import { queryClient } from "../stores/queryClient";
import { authActions } from "./useAuthActions";
import { setWorkspaceSlug, useCurrentWorkspace } from "./useCurrentWorkspace";

function Workspace() {
  return useCurrentWorkspace().workspace?.slug;
}

it("asks for the next workspace in its own name when the user has lost the one before", async () => {
  let slugs = ["acme", "bolt"];
  const organizationOf: Record<string, string | undefined> = {};
  apiClient.adapter = async (request) => {
    const slug = request.path.split("/")[2];
    if (slug) organizationOf[slug] = request.headers["x-organization-id"];
    const data = slug
      ? { slug, type: "org", organization: { id: `org_${slug}` } }
      : slugs.map((one) => ({ slug: one, type: "org", status: "active", role: "member", canPublish: true }));
    return { status: 200, headers: {}, data, request };
  };
  authActions.setUser({ id: "ada", email: "ada@example.com" });
  setWorkspaceSlug("acme");
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <Workspace />
    </QueryClientProvider>,
  );
  await vi.waitFor(() => expect(page.textContent).toBe("acme"));

  slugs = ["bolt"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(page.textContent).toBe("bolt"));
  expect(organizationOf).toEqual({ acme: undefined, bolt: undefined });
  root.unmount();
});
