// @vitest-environment jsdom
import { QueryClientProvider } from "@tanstack/react-query";
import { createRoot } from "react-dom/client";
import { expect, it, vi } from "vitest";
import type { WorkspaceRecord } from "../../api/workspacesApi";
import { workspacesApi } from "../../api/workspacesApi";
import { queryClient } from "../../stores/queryClient";
import { SignInMethodsCard } from "./SignInMethodsCard";

const workspaceWithout = (disabledLoginMethods: string[]): WorkspaceRecord => ({
  type: "org",
  slug: "acme",
  organization: { id: "org_acme", name: "Acme", slug: "acme", status: "active", disabledLoginMethods },
});

it("leaves a method off that another admin has turned off since the page was opened", async () => {
  const getWorkspace = vi.spyOn(workspacesApi, "getWorkspace").mockResolvedValue(workspaceWithout([]));
  const save = vi.spyOn(workspacesApi, "updateSettings").mockResolvedValue({});
  const page = document.body.appendChild(document.createElement("div"));
  const root = createRoot(page);
  root.render(
    <QueryClientProvider client={queryClient}>
      <SignInMethodsCard slug="acme" canManage hasVerifiedDomain />
    </QueryClientProvider>,
  );
  const google = await vi.waitUntil(() =>
    page.querySelector<HTMLElement>("[aria-label=Google]:not(:disabled)"),
  );
  getWorkspace.mockResolvedValue(workspaceWithout(["apple"]));
  google.click();
  const confirm = await vi.waitUntil(() =>
    [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Turn off"),
  );
  confirm.click();
  await vi.waitFor(() =>
    expect(save).toHaveBeenCalledWith("acme", { disabledLoginMethods: ["apple", "google"] }),
  );
  root.unmount();
});
