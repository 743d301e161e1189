// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter, Route, Routes, useLocation } from "react-router";
import { expect, it, vi } from "vitest";
import { useMembers } from "../account/workspaceQueries";
import { testRefusal } from "../api/testRefusal";
import type { WorkspaceListEntry, WorkspaceRecord } from "../api/workspacesApi";
import { workspacesApi } from "../api/workspacesApi";
import { queryClient } from "../stores/queryClient";
import { stubResizeObserver } from "../ui/testResizeObserver";
import { usePortal } from "./common/portalContext";
import { TabFallback } from "./common/TabFallback";
import OrganizationLayout from "./OrganizationLayout";
import WorkspaceRedirect from "./WorkspaceRedirect";

const entry = (slug: string): WorkspaceListEntry => ({
  slug,
  type: "org",
  label: slug,
  role: "owner",
  status: "active",
  canPublish: true,
});
const workspace = (slug: string): WorkspaceRecord => ({
  type: "org",
  slug,
  organization: { id: "org_acme", name: slug, slug, status: "active" },
  membership: { role: "owner" },
  capabilities: { canManage: true, portal: ["users:read"] },
});

function Members() {
  const query = useMembers(usePortal().slug);
  return query.data ? "Members" : <TabFallback query={query} errorTitle="Couldn't load members" />;
}

let pathname = "";
function Address() {
  pathname = useLocation().pathname;
  return null;
}

it("leads on to a workspace that was renamed meanwhile when a tab is tried again", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.useFakeTimers();
  stubResizeObserver();
  // jsdom has no layout, and so no scrolling.
  Element.prototype.scrollIntoView = () => {};
  let slug = "acme";
  const only = async <Answer,>(asked: string, answer: Answer) => {
    if (asked !== slug) throw testRefusal(404);
    return answer;
  };
  vi.spyOn(workspacesApi, "listWorkspaces").mockImplementation(async () => [entry(slug)]);
  vi.spyOn(workspacesApi, "getWorkspace").mockImplementation((asked) => only(asked, workspace(asked)));
  vi.spyOn(workspacesApi, "listMembers").mockImplementation((asked) =>
    only(asked, { members: [], pendingInvites: [] }),
  );
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  const pass = (seconds: number) => act(() => vi.advanceTimersByTimeAsync(seconds * 1000));
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <MemoryRouter initialEntries={["/workspaces/acme/overview"]}>
          <Address />
          <Routes>
            <Route path="/home" element={<WorkspaceRedirect />} />
            <Route path="/workspaces/:workspace" element={<OrganizationLayout />}>
              <Route path="overview" element="Overview" />
              <Route path="members" element={<Members />} />
            </Route>
          </Routes>
        </MemoryRouter>
      </QueryClientProvider>,
    ),
  );
  await pass(1);
  slug = "acme-films";
  await act(async () => page.querySelector<HTMLElement>("a[href$=members]")?.click());
  await pass(1);
  expect(page.textContent).toContain("Couldn't load members");
  const retry = [...page.querySelectorAll("button")].find(({ textContent }) => textContent === "Try again");
  await act(async () => retry?.click());
  await pass(10);
  expect(pathname).toMatch("/workspaces/acme-films");
  await act(async () => root.unmount());
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
