// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import { apiClient } from "../../api/client";
import type { WorkspaceListEntry } from "../../api/workspacesApi";
import { drmEnforcedAtom, drmEntitledAtom } from "../../policy/securityState";
import { userCell } from "../../stores/identityState";
import { queryClient } from "../../stores/queryClient";
import { sharedStore } from "../../stores/sharedStore";
import { currentWorkspaceSlugAtom, storedWorkspaceSlugAtom } from "../../stores/workspaceState";
import { watermarkTextAtom } from "../../streaming/store/streamingState";
import { PresentingFrom } from "./PresentingFrom";

const entry = (slug: string, role: string | null) =>
  ({
    ...{ slug, label: slug, role, status: "active", canPublish: true },
    type: slug === "me" ? "personal" : "org",
  }) as WorkspaceListEntry;
const me = entry("me", null);
const acme = entry("acme", "member");
const founded = entry("acme", "owner");

/** What stands above Start. */
function shownText(workspaces: WorkspaceListEntry[], chosen: string | null) {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  apiClient.adapter = () => new Promise(() => {});
  sharedStore.set(userCell, { id: "ada", name: "Ada Hill", email: "" });
  sharedStore.set(storedWorkspaceSlugAtom, chosen);
  sharedStore.set(currentWorkspaceSlugAtom, chosen ?? "me");
  queryClient.setQueryData(["workspaces"], workspaces);
  const host = document.createElement("div");
  const root = createRoot(host);
  act(() =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <PresentingFrom />
      </QueryClientProvider>,
    ),
  );
  const text = host.textContent;
  act(() => root.unmount());
  return text;
}

it.each([
  ["has only a personal workspace", [me], null, "Presenting as Ada Hill"],
  ["works in their only organisation", [acme], "acme", "Presenting as Ada Hill from acme"],
  ["has a choice", [me, acme], "acme", "Presenting as Ada Hill from acme"],
  ["has chosen their own", [me, acme], "me", "Presenting as Ada Hill"],
  [
    "has joined an organisation since the page opened",
    [me, acme],
    null,
    "Choose a workspace before you add films",
  ],
  ["has founded one since", [me, founded], null, "Choose a workspace before you add films"],
])("tells a presenter who %s as whom and for whom films are added", (_who, workspaces, chosen, text) => {
  expect(shownText(workspaces, chosen)).toBe(text);
});

it("names the watermark of a protected presentation, which has no preview", () => {
  sharedStore.set(watermarkTextAtom, "For Northlight");
  expect(shownText([me], null)).toBe("Presenting as Ada Hill");
  for (const rule of [drmEntitledAtom, drmEnforcedAtom]) sharedStore.set(rule, true);
  expect(shownText([me], null)).toBe("Presenting as Ada HillText watermark: “For Northlight”");
});
