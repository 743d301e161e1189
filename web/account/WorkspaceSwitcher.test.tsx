// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { MemoryRouter } from "react-router";
import { expect, it, vi } from "vitest";
import type { WorkspaceListEntry } from "../api/workspacesApi";
import { isLossAcceptedAtom } from "../stores/loss";
import { queryClient } from "../stores/queryClient";
import { sharedStore } from "../stores/sharedStore";
import { confirmWorkspaceSwitch } from "./confirmLeaving";
import { WorkspaceSwitcher } from "./WorkspaceSwitcher";

it.each([
  ["the console", () => {}, 0],
  ["the portal, which has a personal dashboard for everybody", undefined, 1],
])("a member without a personal workspace has a choice only in %s", (_where, onSwitch, shown) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const acme = { slug: "acme", type: "org", label: "Acme", role: "member", status: "active" };
  queryClient.setQueryData(["workspaces"], [acme as WorkspaceListEntry]);
  const page = document.createElement("div");
  const root = createRoot(page);
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <MemoryRouter>
          <WorkspaceSwitcher currentSlug="acme" onSwitch={onSwitch} />
        </MemoryRouter>
      </QueryClientProvider>,
    ),
  );
  expect(page.querySelectorAll("button")).toHaveLength(shown);
  act(() => root.unmount());
  vi.unstubAllGlobals();
});

it("asks about what is begun after a switch that cost nothing, as in the portal, whose page stays", async () => {
  expect(await confirmWorkspaceSwitch()).toBe(true);
  expect(sharedStore.get(isLossAcceptedAtom)).toBe(false);
});
