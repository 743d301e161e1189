// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { apiClient } from "../api/client";
import { queryClient } from "../stores/queryClient";
import { authActions } from "./useAuthActions";
import { setWorkspaceSlug, useCurrentWorkspace } from "./useCurrentWorkspace";

let slugs: string[];
let organizationOf: Record<string, string | undefined>;

function Workspace() {
  return useCurrentWorkspace().workspace?.slug;
}

/** Ada's page, once it shows the workspace in effect. */
async function openPage(remembered: string, shown: string) {
  slugs = ["me", "acme", "bolt"];
  organizationOf = {};
  apiClient.adapter = async (request) => {
    const slug = request.path.split("/")[2];
    if (slug) organizationOf[slug] = request.headers["x-organization-id"];
    const typeOf = (one: string) => (one === "me" ? "personal" : "org");
    const data = slug
      ? { slug, type: typeOf(slug), organization: { id: `org_${slug}` } }
      : slugs.map((one) => ({ slug: one, type: typeOf(one), status: "active", canPublish: true }));
    return { status: 200, headers: {}, data, request };
  };
  authActions.setUser({ id: "ada", email: "ada@example.com" });
  setWorkspaceSlug(remembered);
  const page = document.createElement("div");
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <Workspace />
    </QueryClientProvider>,
  );
  onTestFinished(() => {
    root.unmount();
    queryClient.clear();
  });
  await vi.waitFor(() => expect(page.textContent).toBe(shown));
  return page;
}

it("asks for the next workspace in its own name when the user has lost the one before", async () => {
  const page = await openPage("acme", "acme");
  slugs = ["bolt"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(page.textContent).toBe("bolt"));
  expect(organizationOf).toEqual({ acme: undefined, bolt: undefined });
});

it("stays in the workspace used last when a link names one that isn't the user's", async () => {
  await openPage("bolt", "bolt");
  queryClient.clear();
  await openPage("elsewhere", "bolt");
});
