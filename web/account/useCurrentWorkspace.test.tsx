// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, onTestFinished, vi } from "vitest";
import { apiClient } from "../api/client";
import { testRefusal } from "../api/testRefusal";
import { queryClient } from "../stores/queryClient";
import { sharedStore } from "../stores/sharedStore";
import {
  currentOrganizationIdAtom,
  currentWorkspaceSlugAtom,
  keepsLostWorkspaceAtom,
  lostWorkspaceAtom,
  presentingWorkspaceAtom,
  storedWorkspaceSlugAtom,
} from "../stores/workspaceState";
import { leaveLostWorkspace } from "./leaveLostWorkspace";
import { authActions } from "./useAuthActions";
import { setWorkspaceSlug, useCurrentWorkspace } from "./useCurrentWorkspace";

let slugs: string[];
let organizationOf: Record<string, string | undefined>;

function Workspace() {
  return useCurrentWorkspace().workspace?.slug;
}

/** Ada's page, once it shows the workspace in effect. */
async function openPage(remembered: string | null, shown: string, listed = ["me", "acme", "bolt"]) {
  slugs = listed;
  organizationOf = {};
  apiClient.adapter = async (request) => {
    const slug = request.path.split("/")[2];
    if (slug) organizationOf[slug] = request.headers["x-organization-id"];
    // "acme-films" is "acme" after a rename.
    const workspace = (one: string) =>
      one === "me"
        ? { slug: one, type: "personal" }
        : {
            slug: one,
            type: "org",
            role: one === "founded" ? "owner" : "member",
            organization: { id: `org_${one.split("-")[0]}`, name: `${one} Ltd` },
          };
    const data = slug
      ? workspace(slug)
      : slugs.map((one) => ({ ...workspace(one), status: "active", canPublish: true }));
    return { status: 200, headers: {}, data, request };
  };
  authActions.setUser({ id: "ada", email: "ada@example.com" });
  sharedStore.set(currentWorkspaceSlugAtom, null);
  if (remembered) setWorkspaceSlug(remembered);
  else sharedStore.set(storedWorkspaceSlugAtom, localStorage.getItem("lastWorkspace"));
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

it("doesn't remember a workspace that is left because the membership has ended", async () => {
  onTestFinished(leaveLostWorkspace());
  await openPage("acme", "acme");
  slugs = ["me", "bolt", "cork"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(sharedStore.get(lostWorkspaceAtom)).toBe("acme Ltd"));
  await new Promise((resolve) => setTimeout(resolve));
  expect(localStorage.getItem("lastWorkspace")).toBeNull();
  expect(sharedStore.get(presentingWorkspaceAtom).workspaceSlug, "its films go nowhere else").toBe("acme");
});

it("asks for the next workspace in its own name when the user has lost the one before", async () => {
  const page = await openPage("acme", "acme");
  slugs = ["bolt"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(page.textContent).toBe("bolt"));
  expect(organizationOf).toEqual({ acme: undefined, bolt: undefined });
});

it("keeps a page that holds films of a lost workspace there, and says which one is lost", async () => {
  sharedStore.set(keepsLostWorkspaceAtom, true);
  onTestFinished(() => sharedStore.set(keepsLostWorkspaceAtom, false));
  const page = await openPage("acme", "acme");
  const lost = () => sharedStore.get(lostWorkspaceAtom);
  await join("me", "acme-films", "bolt");
  await vi.waitFor(() => expect([page.textContent, lost()], "only renamed").toEqual(["acme-films", null]));
  await join("me", "bolt");
  await vi.waitFor(() => expect([page.textContent, lost()]).toEqual(["acme-films", "acme-films Ltd"]));
  expect(sharedStore.get(currentOrganizationIdAtom)).toBe("org_acme");
  expect(organizationOf).not.toHaveProperty("bolt");
});

it("keeps a page there, too, whose person has lost the only workspace", async () => {
  sharedStore.set(keepsLostWorkspaceAtom, true);
  onTestFinished(() => sharedStore.set(keepsLostWorkspaceAtom, false));
  const queries = queryClient.getDefaultOptions().queries;
  queryClient.setDefaultOptions({ queries: { ...queries, retryDelay: 0 } });
  onTestFinished(() => queryClient.setDefaultOptions({ queries }));
  const page = await openPage("acme", "acme", ["acme"]);
  const respond = apiClient.adapter;
  apiClient.adapter = (request) => {
    if (request.path.includes("acme")) throw testRefusal(403);
    return respond(request);
  };
  await join();
  expect(sharedStore.get(lostWorkspaceAtom), "an empty list alone").toBeNull();
  await queryClient.invalidateQueries();
  await vi.waitFor(() => expect(sharedStore.get(lostWorkspaceAtom)).toBe("acme Ltd"));
  expect(page.textContent).toBe("acme");
  expect(sharedStore.get(currentOrganizationIdAtom)).toBe("org_acme");
});

it("keeps a page there, too, that hears of the refusal before it reads the list anew", async () => {
  sharedStore.set(keepsLostWorkspaceAtom, true);
  onTestFinished(() => sharedStore.set(keepsLostWorkspaceAtom, false));
  const queries = queryClient.getDefaultOptions().queries;
  queryClient.setDefaultOptions({ queries: { ...queries, retryDelay: 0 } });
  onTestFinished(() => queryClient.setDefaultOptions({ queries }));
  const page = await openPage("acme", "acme");
  const respond = apiClient.adapter;
  apiClient.adapter = (request) => {
    if (request.path.includes("acme")) throw testRefusal(403);
    return respond(request);
  };
  slugs = ["me", "bolt"];
  await queryClient.invalidateQueries({ queryKey: ["organization"] });
  await vi.waitFor(() => expect(sharedStore.get(lostWorkspaceAtom)).toBe("acme Ltd"));
  expect(page.textContent).toBe("acme");
  expect(sharedStore.get(currentOrganizationIdAtom)).toBe("org_acme");
});

it("stays in a workspace whose URL an admin changes, and remembers the new one", async () => {
  const page = await openPage("acme", "acme");
  slugs = ["me", "acme-films", "bolt"];
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await vi.waitFor(() => expect(page.textContent).toBe("acme-films"));
  expect(organizationOf).not.toHaveProperty("me");
  expect(localStorage.getItem("lastWorkspace")).toBe("acme-films");
  expect(localStorage.getItem("lastWorkspace:user:ada")).toBe("acme-films");
});

it("stays in the workspace used last when a link names one that isn't the user's", async () => {
  await openPage("bolt", "bolt");
  queryClient.clear();
  await openPage("elsewhere", "bolt");
});

const presented = () => sharedStore.get(presentingWorkspaceAtom).workspaceSlug;
const remembered = () => ["lastWorkspace", "lastWorkspace:user:ada"].map((key) => localStorage.getItem(key));
const join = async (...slugsNow: string[]) => {
  slugs = slugsNow;
  await queryClient.invalidateQueries({ queryKey: ["workspaces"] });
  await new Promise((resolve) => setTimeout(resolve, 50));
};

it("presents for the company that somebody joins who had only a personal workspace", async () => {
  localStorage.clear();
  const page = await openPage(null, "me", ["me"]);
  await join("me", "acme");
  expect(page.textContent, "nothing changes under the open page").toBe("me");
  await vi.waitFor(() => expect(presented(), "but the service is asked").toBeNull());
  expect(remembered()).toEqual([null, null]);

  queryClient.clear();
  await openPage(null, "acme", ["me", "acme"]);
  expect(presented()).toBe("acme");
});

it("asks a freelancer with a second customer, also on a page that was opened before", async () => {
  localStorage.clear();
  const page = await openPage(null, "acme", ["me", "acme"]);
  expect([presented(), ...remembered()]).toEqual(["acme", null, null]);
  await join("me", "acme", "bolt");
  expect(page.textContent, "what the page holds stays where it is").toBe("acme");
  await vi.waitFor(() => expect([presented(), ...remembered()]).toEqual([null, null, null]));
  setWorkspaceSlug("bolt");
  await vi.waitFor(() => expect(presented()).toBe("bolt"));

  localStorage.clear();
  queryClient.clear();
  await openPage(null, "me", ["me", "acme", "bolt"]);
  expect(presented(), "nor on the next page").toBeNull();

  queryClient.clear();
  localStorage.setItem("lastWorkspace:user:ada", "ended");
  const next = await openPage("ended", "me", ["me", "acme", "bolt"]);
  expect(presented(), "the customer chosen before is no longer listed").toBeNull();
  await join("me", "acme", "bolt", "ended");
  expect([next.textContent, presented(), ...remembered()], "nor chosen once it is again").toEqual([
    "me",
    null,
    null,
    null,
  ]);
});

it("names the personal workspace only once it is chosen, and keeps that choice", async () => {
  localStorage.clear();
  await openPage(null, "me");
  expect([presented(), ...remembered()]).toEqual([null, null, null]);
  setWorkspaceSlug("me");
  await vi.waitFor(() => expect(remembered()).toEqual(["me", "me"]));
  expect(presented()).toBe("me");
});

it("doesn't take a founder's page with what it holds into the new organisation", async () => {
  const page = await openPage("me", "me", ["me"]);
  await join("me", "founded");
  expect([page.textContent, presented()]).toEqual(["me", null]);
  queryClient.clear();
  await openPage("me", "founded", ["me", "founded"]);
});

it("leads an owner to their personal workspace while their organisation is refused", async () => {
  localStorage.clear();
  const { queries } = queryClient.getDefaultOptions();
  queryClient.setDefaultOptions({ queries: { ...queries, retryDelay: 0 } });
  onTestFinished(() => queryClient.setDefaultOptions({ queries }));
  const opened = openPage("me", "me", ["me", "acme"]);
  const answer = apiClient.adapter;
  apiClient.adapter = async (request) => {
    if (request.path.includes("acme")) throw testRefusal(403);
    const { data, ...rest } = await answer(request);
    const own = { type: "org", role: "owner" };
    return { ...rest, data: Array.isArray(data) ? [data[0], { ...data[1], ...own }] : data };
  };
  await opened;
});
